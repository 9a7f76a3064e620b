import { clsx } from 'clsx'
import { confirm } from '../../../modals/confirm.ts'
import './bulk-task-actions.css'

interface BulkTaskActionsProps {
  /** A list of finished tasks: it can only be emptied. */
  readonly clearAll?: boolean
  readonly onResumeAll: () => void
  readonly onPauseAll: () => void
  readonly onRemoveAll: () => void
}

export function BulkTaskActions({
  clearAll = false,
  onResumeAll,
  onPauseAll,
  onRemoveAll,
}: BulkTaskActionsProps) {
  async function askAndRemove() {
    if (await confirm({ title: '提示', content: '确定要删除全部任务？' })) onRemoveAll()
  }
  const items = clearAll
    ? [{ text: '清空全部记录', run: askAndRemove }]
    : [
        { text: '全部开始', run: onResumeAll },
        { text: '全部暂停', run: onPauseAll },
        { text: '全部删除', run: askAndRemove },
      ]
  return (
    <div className="operate-btn">
      {items.map(({ text, run }) => (
        <button
          key={text}
          type="button"
          className={clsx('op-item', items.length === 1 && 'op-item-single')}
          onClick={run}
        >
          {text}
        </button>
      ))}
    </div>
  )
}
