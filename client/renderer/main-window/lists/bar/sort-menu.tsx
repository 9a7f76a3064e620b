import { Dropdown } from 'antd'
import { EListType } from '#shared/navigation/lists.ts'
import type { SortField, SortOrder } from '../list-description.ts'
import type { FileList } from '../use-file-list.ts'
import { currentSort } from '../views/table-header.tsx'
import './sort-menu.css'

/** Lists that show the type of each file. */
const WITH_TYPES: readonly string[] = [EListType.ALL, EListType.SAVE, EListType.RECENT_SUBTYPE]

const fieldsOf = (listType: string): SortField[] => [
  { field: 'file_name', text: '按文件名', order: 'asc' },
  ...(WITH_TYPES.includes(listType)
    ? [{ field: 'category', text: '按文件类型', order: 'asc' } as const]
    : []),
  { field: 'updated_at', text: '按修改时间', order: 'desc' },
  { field: 'created_at', text: '按创建时间', order: 'desc' },
  ...(listType === EListType.SEARCH ? [] : [{ field: 'size', text: '按文件大小', order: 'desc' } as const]),
]
const ORDERS = [
  { order: 'asc', text: '正序' },
  { order: 'desc', text: '倒序' },
] as const

/** The button that opens it too. */
export function SortMenu({ list }: { readonly list: FileList }) {
  const { control, description, state } = list
  const { listType } = description
  const current = currentSort(state)
  const fields = description.sortFields ?? fieldsOf(listType)
  const mark = (isCurrent: boolean) => (isCurrent ? 'selected' : '')
  return (
    <Dropdown
      placement="bottomRight"
      trigger={['click']}
      menu={{
        className: 'listfile-sort-menu',
        items: [
          ...fields.map(({ field, text }) => ({
            key: field,
            label: text,
            className: mark(field === (current.field || 'size')),
          })),
          { type: 'divider', className: 'hr-line' },
          ...ORDERS.map(({ order, text }) => ({
            key: order,
            label: text,
            className: mark(order === current.order),
          })),
        ],
        onClick({ key }) {
          const chosen = fields.find(({ field }) => field === key)
          if (chosen) void control.sortBy(chosen.field, chosen.order)
          else void control.sortBy(current.field, key as SortOrder)
        },
      }}
    >
      <button type="button" tabIndex={-1} aria-label="排序" className="fl-sort" />
    </Dropdown>
  )
}
