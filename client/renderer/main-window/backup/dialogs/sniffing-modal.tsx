import { useVirtualizer } from '@tanstack/react-virtual'
import { clsx } from 'clsx'
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import {
  APP_BACKUP_TYPES,
  BackupTypeConfig,
  type EBackupType,
  MAX_BACKUP_DIRS,
} from '#shared/backup/kinds.ts'
import { entryName } from '#shared/backup/preference.ts'
import { EBackupDirState, type SniffedList, type SniffedRow } from '#shared/backup/sniffed.ts'
import { formatSize } from '#shared/formats/numbers.ts'
import { formatTimestamp } from '#shared/formats/times.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { TaskNameIcon } from '../../../controls/files/task-icon.tsx'
import { Switch } from '../../../controls/switches/switch.tsx'
import { bridge } from '../../../foundation/bridge.ts'
import { safeFiles } from '../../../foundation/files.ts'
import { toast } from '../../../foundation/toast.ts'
import { getIconPicture } from '../../../icons/pictures.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { CommonModal } from '../../../modals/frames.tsx'
import { dispatch, store, useSelector } from '../../../store/index.ts'
import { askEngine } from '../../../store/transfer-commands.ts'
import { handleBackupFolder, startQuickBackup } from '../actions.ts'
import { rememberSeen } from '../new-files.ts'
import { openBackupSettings } from '../open-settings.ts'
import './sniffing-modal.css'

interface TabText {
  readonly type: EBackupType
  readonly tab: string
  readonly name: string
  readonly title: string
}

const TABS: readonly TabText[] = [
  {
    type: 'weixin',
    tab: '微信文件',
    name: '微信',
    title: '一键开启微信备份，文件不过期，数据不丢失，手机随时看',
  },
  { type: 'qq', tab: 'QQ文件', name: 'QQ', title: '一键开启QQ备份，文件不过期，数据不丢失，手机随时看' },
  {
    type: 'desktop',
    tab: '桌面文件',
    name: '桌面',
    title: '一键开启桌面备份，解放电脑内存，桌面更清爽',
  },
  {
    type: 'documents',
    tab: '本地文档',
    name: '文档',
    title: '一键开启本地文档备份，学习办公好帮手，手机随时看',
  },
  {
    type: 'downloads',
    tab: '本地下载',
    name: '下载',
    title: '一键开启本地下载备份，珍藏资料不丢失，手机随时看',
  },
]
const ROW_PX = 40
const STRETCH = 60
const EMPTY: SniffedList = {
  state: EBackupDirState.NEW,
  total: 0,
  rows: [],
  files: 0,
  size: 0,
  waiting: 0,
  waitingSize: 0,
}

interface BackupSniffingModalProps extends DialogProps {
  readonly clientType?: EBackupType | undefined
  readonly source?: string
}

/** What lies in folders that could be backed up, and what of it is in the drive. */
export function BackupSniffingModal({ clientType, source = '', visible, close }: BackupSniffingModalProps) {
  return (
    <CommonModal
      visible={visible}
      width={720}
      wrapClassName="modal-backup-sniffing"
      footer={null}
      destroyOnHidden
      onCancel={close}
    >
      <Sniffing first={clientType ?? 'weixin'} source={source} close={close} />
    </CommonModal>
  )
}

function Sniffing({ first, source, close }: { first: EBackupType; source: string; close: () => void }) {
  const [type, setType] = useState(first)
  const text = TABS.find(tab => tab.type === type) ?? TABS[0]!
  const { enable = false, setting } = useSelector(state => state.backupPreference)[entryName(type)] ?? {}
  const chosen = useSelector(
    state => state.backupTask.tasks.filter(({ backupType }) => backupType === 'specify').length,
  )
  const { list, show } = useSniffed(type)
  const leftOut = setting?.clientFilters ?? []
  const isChat = APP_BACKUP_TYPES.includes(type)
  const canChoose = !isChat && (!enable || leftOut.length > 0)
  const [unticked, setUnticked] = useState<readonly string[]>([])
  const [isBusy, setBusy] = useState(false)
  const isSafe = enable && list.waiting === 0

  const report = useCallback(
    (button_name: string) =>
      appQuenta.click('local_file_backup_click', {
        c: 'local_file',
        d: 'sniffer',
        button_name,
        open_source: source,
      }),
    [source],
  )
  useEffect(() => {
    appQuenta.exposure('local_file_backup_show', { c: 'local_file', d: 'sniffer', open_source: source })
    void dispatch.backupPreference.init()
  }, [source])

  function choose(next: EBackupType) {
    setType(next)
    setUnticked([])
  }
  function openSettings() {
    report('backup_setup')
    openBackupSettings(type)
  }
  async function start() {
    if (isBusy) return
    setBusy(true)
    report('backup_start')
    if (!isChat)
      await dispatch.backupPreference.setSettingByType({ type, setting: { clientFilters: unticked } })
    const { success, msg } = await startQuickBackup(type, 'local_file').finally(() => setBusy(false))
    if (success) close()
    else if (msg) toast.error(msg)
  }
  async function takeIn() {
    report('backup_start')
    const clientFilters = leftOut.filter(name => unticked.includes(name))
    await dispatch.backupPreference.setSettingByType({ type, setting: { clientFilters } })
    close()
  }
  const rows =
    enable && leftOut.length > 0 ? list.rows.filter(({ name }) => leftOut.includes(name)) : list.rows
  const total = rows === list.rows ? list.total : rows.length

  return (
    <>
      <div className="header">
        <div className="title">{text.title}</div>
        <div className="toolbar">
          <img src={getIconPicture(BackupTypeConfig[type].fileIcon)} alt="" />
          <span className="sp-tit">{isChat ? `电脑最近接收的${text.name}文件` : `电脑${text.name}文件`}</span>
          <span className="sp-line" />
          <span className="sp-num">
            {isSafe ? `已安全备份${list.files}项，` : `${list.waiting}项，`}
            {formatSize(isSafe ? list.size : list.waitingSize)}
            {!isChat && !isSafe && ' 待备份'}
          </span>
          <button type="button" className="toolbar-right" onClick={openSettings}>
            更多设置
          </button>
        </div>
      </div>
      <div className="content">
        <div role="tablist" className="sniffing-tabs">
          {TABS.map(tab => (
            <button
              key={tab.type}
              type="button"
              role="tab"
              aria-selected={tab.type === type}
              onClick={() => choose(tab.type)}
            >
              {tab.tab}
            </button>
          ))}
          {chosen < MAX_BACKUP_DIRS && (
            <button
              type="button"
              className="add-backup-folder"
              onClick={() => void handleBackupFolder('local_file', close)}
            >
              ＋ 添加指定文件夹
            </button>
          )}
        </div>
        <div className="list-header">
          <span className="col-filename">文件名</span>
          <span className="col-size">大小</span>
          <span className="col-time">修改时间</span>
        </div>
        {list.state === EBackupDirState.NORMAL ? (
          <Rows
            key={type}
            total={total}
            rows={rows}
            onEnd={show}
            row={row => (
              <Row
                key={row.relativePath}
                row={row}
                onOpen={() => void openRow(row, setting?.path, report)}
                tick={
                  canChoose && row.readable
                    ? {
                        isTicked: !unticked.includes(row.name),
                        onTick: () =>
                          setUnticked(before =>
                            before.includes(row.name)
                              ? before.filter(name => name !== row.name)
                              : [...before, row.name],
                          ),
                      }
                    : undefined
                }
              />
            )}
          />
        ) : (
          <EmptyState state={list.state} name={text.name} onSettings={openSettings} />
        )}
      </div>
      <div className="footer">
        <button type="button" className="cancel-button" onClick={close}>
          取消
        </button>
        {!enable && (
          <button type="button" className="toolbar-button" disabled={isBusy} onClick={() => void start()}>
            开启{text.name}备份
          </button>
        )}
        {enable && canChoose && (
          <button type="button" className="toolbar-button" onClick={() => void takeIn()}>
            添加{text.name}备份
          </button>
        )}
      </div>
    </>
  )
}

/** As much of the list as was looked at, and again whenever something there has changed. */
function useSniffed(type: EBackupType): { list: SniffedList; show: (count: number) => void } {
  const known = useSelector(state => state.backupTask.sniffed[type])
  const tasks = useSelector(state => state.backupTask.tasks)
  const [count, setCount] = useState(STRETCH)
  const [loaded, setLoaded] = useState<{ readonly type: EBackupType; readonly list: SniffedList }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: they say that the list is another one.
  useEffect(() => {
    let isGone = false
    askEngine('sniffedFiles', { type, from: 0, count })
      .then(list => {
        if (isGone) return
        setLoaded({ type, list })
        // The count beside the floating ball follows the store.
        if (rememberSeen(type, list.files)) {
          dispatch.backupTask.updateData({ sniffed: { ...store.getState().backupTask.sniffed } })
        }
      })
      .catch(error => console.error('[backup] suggestions', error))
    return () => {
      isGone = true
    }
  }, [type, count, known, tasks])
  const show = useCallback((needed: number) => setCount(before => Math.max(before, needed)), [])
  return { list: loaded?.type === type ? loaded.list : EMPTY, show }
}

interface RowsProps {
  readonly total: number
  readonly rows: readonly SniffedRow[]
  readonly onEnd: (count: number) => void
  readonly row: (row: SniffedRow) => ReactNode
}

function Rows({ total, rows, onEnd, row }: RowsProps) {
  const box = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: total,
    getScrollElement: () => box.current,
    estimateSize: () => ROW_PX,
    overscan: 10,
  })
  const shown = virtual.getVirtualItems()
  const last = (shown.at(-1)?.index ?? 0) + 1
  useEffect(() => {
    if (last > rows.length && rows.length < total) onEnd(last + STRETCH)
  }, [last, rows.length, total, onEnd])
  return (
    <div ref={box} className="list-content-wrap">
      <div style={{ height: virtual.getTotalSize() }}>
        <div style={{ transform: `translateY(${(shown[0]?.index ?? 0) * ROW_PX}px)` }}>
          {shown.map(({ index }) => rows[index] && row(rows[index]))}
        </div>
      </div>
    </div>
  )
}

interface RowProps {
  readonly row: SniffedRow
  readonly onOpen: () => void
  readonly tick: { readonly isTicked: boolean; readonly onTick: () => void } | undefined
}

function Row({ row, onOpen, tick }: RowProps) {
  const { name, isFile, size, mtimeMs, readable, inside, status } = row
  return (
    <div className="list-item">
      {tick && <Switch label={name} checked={tick.isTicked} onChange={tick.onTick} />}
      <button type="button" className="col-filename" onDoubleClick={onOpen}>
        <span className="file-icon-wrap">
          <TaskNameIcon file={{ file_name: name, file_type: 1 }} isFolder={!isFile} />
          {status && <span className={clsx('icon-status', status)} />}
        </span>
        <span className="file-name">{name}</span>
      </button>
      <span className="col-size">{readable ? (inside ? insideText(inside) : formatSize(size)) : '-'}</span>
      <span className={clsx('col-time', !readable && 'unreadable')}>
        {readable ? formatTimestamp(mtimeMs, 'YYYY-MM-DD hh:mm') : '没有权限'}
        <button type="button" onClick={onOpen}>
          打开
        </button>
      </span>
    </div>
  )
}

function insideText({ dirs, files }: NonNullable<SniffedRow['inside']>): string {
  const parts = [dirs.length > 0 && `${dirs.length}个文件夹`, files > 0 && `${files}个文件`]
  return parts.filter(part => part).join('，') || '空文件夹'
}

interface EmptyStateProps {
  readonly state: EBackupDirState
  readonly name: string
  readonly onSettings: () => void
}

function EmptyState({ state, name, onSettings }: EmptyStateProps) {
  if (state === EBackupDirState.NEW) return <div className="list-content-wrap" />
  if (state === EBackupDirState.DENIED) {
    return (
      <div className="list-content-wrap empty-content">
        <span>暂时无法读取{name}本地目录内容</span>
        <button type="button" className="hint" disabled>
          前往{name}本地目录，检查本地访问权限以尝试解决
        </button>
      </div>
    )
  }
  const isMissing = state === EBackupDirState.NOT_FOUND
  return (
    <div className="list-content-wrap empty-content">
      <span>
        {isMissing ? `未安装${name}或者${name}本地缓存目录已被更改` : `暂时嗅探不到最近接收的${name}文件`}
      </span>
      <button type="button" className="hint" onClick={onSettings}>
        {isMissing
          ? '如果缓存目录被更改了，请前往备份设置将本地目录修改为最新路径'
          : '如备份文件筛选项已被更改，请前往备份设置重新调整'}
      </button>
    </div>
  )
}

async function openRow(
  { readable, relativePath, status, fid }: SniffedRow,
  root: string | undefined,
  report: (name: string) => void,
): Promise<void> {
  if (status === 'finish' && fid) {
    report('file_cloud_open')
    void dispatch.preview.openWithFid({ fid, fileListSource: 'backup_sniffer' })
    return
  }
  report('file_open')
  const path = `${root}/${relativePath}`
  if (!readable) toast.error('文件路径没有权限，无法打开')
  else if (!root) toast.error('文件路径不存在，无法打开')
  else if (!(await safeFiles.pathExistsSafe(path))) toast.error('文件已经被删除')
  else await bridge.invoke('sys.openPath', path).catch(() => toast.error('本地文件打开失败'))
}
