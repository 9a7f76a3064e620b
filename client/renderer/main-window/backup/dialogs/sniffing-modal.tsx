import { Checkbox } from 'antd'
import { useCallback, useEffect, useState } from 'react'
import { APP_BACKUP_TYPES, EAddBackupError, type EBackupType, MAX_BACKUP_DIRS } from '#shared/backup/kinds.ts'
import { entryName } from '#shared/backup/preference.ts'
import { EBackupDirState, type SniffedList, type SniffedRow } from '#shared/backup/sniffed.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { ALL, countChosen, isChosen, NONE, toggle } from '../../../controls/choice.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { safeFiles } from '../../../foundation/files.ts'
import { toast } from '../../../foundation/toast.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { CommonModal } from '../../../modals/frames.tsx'
import { useCalmSelector } from '../../../store/calm-selector.ts'
import { locateCloudFile } from '../../../store/cloud-location.ts'
import { dispatch, store, useSelector } from '../../../store/index.ts'
import { askEngine } from '../../../store/transfer-commands.ts'
import { handleBackupFolder, startQuickBackup } from '../actions.ts'
import { rememberSeen } from '../new-files.ts'
import { openBackupSettings } from '../open-settings.ts'
import { SniffingHeader, SniffingOperation } from './sniffing-header.tsx'
import { NothingSniffed, SniffedFile, SniffedRows } from './sniffing-list.tsx'
import './sniffing-modal.css'

interface TabText {
  readonly type: EBackupType
  readonly tab: string
  readonly name: string
  readonly title: string
  /** For analytics. */
  readonly key: string
}

const TABS: readonly TabText[] = [
  {
    type: 'weixin',
    tab: '微信文件',
    name: '微信',
    title: '一键开启微信备份，文件不过期，数据不丢失，手机随时看',
    key: 'wechat',
  },
  {
    type: 'qq',
    tab: 'QQ文件',
    name: 'QQ',
    title: '一键开启QQ备份，文件不过期，数据不丢失，手机随时看',
    key: 'qq',
  },
  {
    type: 'desktop',
    tab: '桌面文件',
    name: '桌面',
    title: '一键开启桌面备份，解放电脑内存，桌面更清爽',
    key: 'desktop',
  },
  {
    type: 'documents',
    tab: '本地文档',
    name: '文档',
    title: '一键开启本地文档备份，学习办公好帮手，手机随时看',
    key: 'documents',
  },
  {
    type: 'downloads',
    tab: '本地下载',
    name: '下载',
    title: '一键开启本地下载备份，珍藏资料不丢失，手机随时看',
    key: 'downloads',
  },
]
const SNIFF_STATES: Readonly<Record<EBackupDirState, string>> = {
  [EBackupDirState.NEW]: 'error_other',
  [EBackupDirState.NORMAL]: 'normal',
  [EBackupDirState.DENIED]: 'error_unauthorized',
  [EBackupDirState.NOT_FOUND]: 'error_path',
  [EBackupDirState.EMPTY]: 'empty',
}
const FIRST_ROWS = 60
const NO_NAMES: readonly string[] = []

/** What every report of this dialog tells. */
function aboutSniffing(type: EBackupType, open_source: string) {
  const { backupTask, backupPreference } = store.getState()
  const states = TABS.map(tab => {
    return [`${tab.key}_backup_state`, backupPreference[entryName(tab.type)]?.enable ? '1' : '0']
  })
  return {
    c: 'local_file',
    d: 'sniffer',
    open_source,
    tab: TABS.find(tab => tab.type === type)?.key,
    sniff_state: SNIFF_STATES[backupTask.sniffed[type]?.state ?? EBackupDirState.NEW],
    ...Object.fromEntries(states),
  }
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
  const tasks = useSelector(state => state.backupTask.tasks)
  const chosen = tasks.filter(({ backupType }) => backupType === 'specify').length
  const leftOut = setting?.clientFilters ?? NO_NAMES
  const isPartial = enable && leftOut.length > 0
  const { list, show } = useSniffed(type, isPartial ? leftOut : undefined)
  const isChat = APP_BACKUP_TYPES.includes(type)
  const canChoose = !isChat && (!enable || isPartial)
  /** Of the files and folders at the top, by their names. */
  const [ticks, setTicks] = useState(ALL)
  const [isBusy, setBusy] = useState(false)
  const total = list?.total ?? 0
  const ticked = countChosen(ticks, total)

  const report = useCallback(
    (button_name: string) =>
      appQuenta.click('local_file_backup_click', { ...aboutSniffing(type, source), button_name }),
    [type, source],
  )
  useEffect(() => {
    appQuenta.exposure('local_file_backup_show', aboutSniffing(first, source))
    void dispatch.backupPreference.init()
  }, [first, source])

  function choose(next: EBackupType) {
    setType(next)
    setTicks(ALL)
  }
  function openSettings() {
    report('backup_setup')
    openBackupSettings(type)
  }
  /** Only some of the list may be known here. */
  async function untickedNames(): Promise<readonly string[]> {
    if (ticks.isAll) return [...ticks.marked]
    const names = isPartial
      ? leftOut
      : (await askEngine('sniffedFiles', { type, from: 0, count: total })).rows.map(({ name }) => name)
    return names.filter(name => !ticks.marked.has(name))
  }
  async function act(work: () => Promise<void>) {
    if (isBusy) {
      toast.warning(EAddBackupError.CreatingTask)
      return
    }
    setBusy(true)
    report('backup_start')
    await work().finally(() => setBusy(false))
  }
  async function start() {
    if (!isChat) {
      const clientFilters = await untickedNames()
      await dispatch.backupPreference.setSettingByType({ type, setting: { clientFilters } })
    }
    const { success, msg } = await startQuickBackup(type, 'local_file')
    if (success) close()
    else if (msg) toast.error(msg)
  }
  async function takeIn() {
    const clientFilters = await untickedNames()
    await dispatch.backupPreference.setSettingByType({ type, setting: { clientFilters } })
    close()
  }
  function addFolder() {
    const about = { c: 'function', d: 'upload', source: 'local_file', folder_type: 'specify_folder' }
    void handleBackupFolder('local_file', () => {
      close()
      appQuenta.click('click_updatefolder', about)
    })
  }

  const isNothingTicked = canChoose && total > 0 && ticked === 0
  const button = enable ? (canChoose ? `添加${text.name}备份` : '') : `开启${text.name}备份`
  return (
    <>
      <SniffingOperation />
      <SniffingHeader
        {...text}
        list={list ?? NOTHING}
        task={tasks.find(({ backupType }) => backupType === type)}
        isOn={enable}
        isPartial={isPartial}
        onSettings={openSettings}
      />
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
            <button type="button" className="add-backup-folder" onClick={addFolder}>
              ＋ 添加指定文件夹
            </button>
          )}
        </div>
        <div className="list-header">
          {canChoose && (
            <Checkbox
              aria-label="全选"
              checked={total > 0 && ticked === total}
              indeterminate={ticked > 0 && ticked < total}
              disabled={total === 0}
              onChange={({ target }) => setTicks(target.checked ? ALL : NONE)}
            />
          )}
          <span className="col-filename">文件名</span>
          <span className="col-size">大小</span>
          <span className="col-time">修改时间</span>
        </div>
        {isPartial && <div className="wait-tooltips">以下列表文件没有开启备份</div>}
        {list?.state === EBackupDirState.NORMAL && (
          <SniffedRows
            key={type}
            total={list.total}
            rows={list.rows}
            onEnd={show}
            row={row => (
              <SniffedFile
                key={row.relativePath}
                row={row}
                showsStatus={isChat || (enable && !isPartial)}
                onOpen={button => void openRow(row, { root: setting?.path, button, report, close })}
                tick={
                  canChoose
                    ? {
                        isTicked: isChosen(ticks, row.name),
                        onTick: () => setTicks(before => toggle(before, row.name)),
                      }
                    : undefined
                }
              />
            )}
          />
        )}
        {list && list.state !== EBackupDirState.NORMAL && (
          <NothingSniffed state={list.state} name={text.name} onSettings={openSettings} />
        )}
      </div>
      <div className="footer">
        <button type="button" className="cancel-button" onClick={close}>
          取消
        </button>
        {button && (
          <button
            type="button"
            className="toolbar-button"
            disabled={isNothingTicked}
            onClick={() => void act(enable ? takeIn : start)}
          >
            {button}
          </button>
        )}
      </div>
    </>
  )
}

const NOTHING: SniffedList = {
  state: EBackupDirState.NEW,
  total: 0,
  rows: [],
  files: 0,
  size: 0,
  waiting: 0,
  waitingSize: 0,
}

/** As much of the list as was looked at, and again whenever something there has changed. */
function useSniffed(
  type: EBackupType,
  only: readonly string[] | undefined,
): { list: SniffedList | undefined; show: (count: number) => void } {
  const known = useSelector(state => state.backupTask.sniffed[type])
  const tasks = useCalmSelector(state => state.backupTask.tasks)
  const [count, setCount] = useState(FIRST_ROWS)
  const [loaded, setLoaded] = useState<{ readonly type: EBackupType; readonly list: SniffedList }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: they say that the list is another one.
  useEffect(() => {
    let isGone = false
    askEngine('sniffedFiles', { type, from: 0, count, ...(only && { only }) })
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
  }, [type, count, known, tasks, only])
  const show = useCallback((needed: number) => setCount(before => Math.max(before, needed)), [])
  return { list: loaded?.type === type ? loaded.list : undefined, show }
}

interface Opening {
  readonly root: string | undefined
  readonly button: string
  readonly report: (name: string) => void
  readonly close: () => void
}

/** What is in the drive opens from there, anything else with its own program. */
async function openRow(row: SniffedRow, { root, button, report, close }: Opening): Promise<void> {
  const { readable, relativePath, status, fid, isFile } = row
  if (status === 'finish' && fid) {
    report('file_cloud_open')
    if (isFile) await dispatch.preview.openWithFid({ fid, fileListSource: 'backup_sniffer' })
    else {
      close()
      await locateCloudFile({ fid })
    }
    return
  }
  report(button)
  const path = `${root}/${relativePath}`
  if (!readable) toast.error('文件路径没有权限，无法打开')
  else if (!root) toast.error('文件路径不存在，无法打开')
  else if (!(await safeFiles.pathExistsSafe(path))) toast.error('文件已经被删除')
  else await bridge.invoke('sys.openPath', path).catch(() => toast.error('本地文件打开失败'))
}
