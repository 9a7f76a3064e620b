import { clsx } from 'clsx'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { type BackupFileOption, backupFileTypeConfig } from '#shared/backup/file-types.ts'
import {
  APP_BACKUP_TYPES,
  BackupTypeConfig,
  BackupTypeLabel,
  type EBackupType,
} from '#shared/backup/kinds.ts'
import { type BackupPreference, entryName } from '#shared/backup/preference.ts'
import { backupSetting, baseName, reportBackupEnableFailure } from '#shared/backup/trackers.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { enableBackup } from '../../../backups/requests.ts'
import type { ChangeBackup } from '../../../backups/use-backup-preference.ts'
import { pickPaths } from '../../../foundation/local-pick.ts'
import { toast } from '../../../foundation/toast.ts'
import { getIconPicture } from '../../../icons/pictures.ts'
import { OptionItem } from '../option-item.tsx'
import { BackupTimingPicker } from './backup-timing-picker.tsx'
import { FROM_WINDOW } from './from-window.ts'

interface KindProps {
  readonly type: EBackupType
  readonly preference: BackupPreference
  readonly change: ChangeBackup
}

interface PreferenceGroupProps extends KindProps {
  /** True if the window was opened to show the settings for this kind of backup. */
  readonly isOpened: boolean
  readonly onRemove: () => void
}

const title = (type: EBackupType) => (type === 'specify' ? '文件夹备份' : `${BackupTypeLabel[type]}备份`)

export function PreferenceGroup({ isOpened, onRemove, ...kind }: PreferenceGroupProps) {
  const { type, preference } = kind
  const { enable = false, setting = {} } = preference[entryName(type)] ?? {}
  const group = useRef<HTMLDivElement>(null)
  const [isExpanded, setExpanded] = useState(isOpened)
  const wasOn = useRef(enable)
  useEffect(() => {
    if (wasOn.current && !enable) setExpanded(false)
    wasOn.current = enable
  }, [enable])
  useEffect(() => {
    if (isOpened) group.current?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  }, [isOpened])

  function toggle() {
    if (enable) {
      backupSetting.backupSetSwitchClick(type, false)
      onRemove()
      return
    }
    setExpanded(true)
    backupSetting.backupSetSwitchClick(type, true)
    void enableBackup(type, {
      fromWindow: FROM_WINDOW,
      needOpenSniffingSucc: false,
      report(failure, path) {
        const folder = failure === 'FileTypesNotCheck' ? baseName(path) : ''
        reportBackupEnableFailure({ backupType: type, failure }, folder, { source: '', preference })
      },
    })
  }

  return (
    <div ref={group} className="backup-group">
      <div className="backup-group-head">
        <button
          type="button"
          className={clsx('backup-group-title', isExpanded && 'expanded')}
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          <img src={getIconPicture(BackupTypeConfig[type].fileIcon)} alt="" />
          {title(type)}
        </button>
        {type !== 'specify' && (
          <button
            type="button"
            role="switch"
            className="backup-switch"
            aria-checked={enable}
            aria-label={title(type)}
            disabled={!enable && setting.fileTypes?.length === 0}
            onClick={toggle}
          />
        )}
      </div>
      {isExpanded && (
        <div className="backup-cards">
          {APP_BACKUP_TYPES.includes(type) && <LocalFolder {...kind} />}
          <PreferenceCard title="备份时机">
            <BackupTimingPicker {...kind} />
          </PreferenceCard>
          <FileTypes {...kind} />
        </div>
      )}
    </div>
  )
}

interface PreferenceCardProps {
  readonly title: string
  readonly description?: string
  readonly children: ReactNode
}

function PreferenceCard({ title, description, children }: PreferenceCardProps) {
  return (
    <section className="backup-card" aria-label={title}>
      <h3>
        {title}
        {description && <small>{description}</small>}
      </h3>
      {children}
    </section>
  )
}

/** Lets the user say where a chat program stores its files, since that can be changed in the program. */
function LocalFolder({ type, preference, change }: KindProps) {
  const { path = '', pathExist } = preference[entryName(type)]?.setting ?? {}
  const label = BackupTypeLabel[type]
  async function choose() {
    const name = type === 'weixin' ? 'wechat' : type
    appQuenta.click(`${name}_backup_local_path_setup`, { c: 'function', d: 'backup_setup' })
    const [chosen] = await pickPaths({
      ...(path && { defaultPath: path }),
      properties: ['openDirectory', 'createDirectory'],
    })
    if (!chosen) return
    if (await shell.files.canRead(chosen)) change(type, { path: chosen, pathExist: true })
    else toast.error('该目录没有读取权限')
  }
  return (
    <PreferenceCard title={`${label}备份本地目录`}>
      <div className="folder-box">
        <span className="folder-path" title={path}>
          {path}
        </span>
        <button type="button" className="folder-browse" onClick={() => void choose()}>
          更改
        </button>
      </div>
      {!pathExist && (
        <p className="folder-problem" role="alert">
          当前路径无效，{label}本地目录可能已被调整，请同步更改
        </p>
      )}
    </PreferenceCard>
  )
}

function FileTypes({ type, preference, change }: KindProps) {
  const chosen = preference[entryName(type)]?.setting?.fileTypes ?? []
  const extend = backupFileTypeConfig.getExtend(type)
  const isChat = type === 'qq'

  function toggle(category: string, options: readonly BackupFileOption[]) {
    const isOn = chosen.includes(category)
    const isTicked = (one: string) => (one === category ? !isOn : chosen.includes(one))
    const own = options.map(option => option.category)
    const fileTypes = [...own.filter(isTicked), ...chosen.filter(one => !own.includes(one))]
    const name = type === 'weixin' ? 'wechat_backup' : type === 'specify' ? 'specify' : `${type}_backup`
    appQuenta.click(`${name}_file_type`, {
      c: 'function',
      d: 'backup_setup',
      file_type: category,
      switch_state: isOn ? '0' : '1',
    })
    change(type, { fileTypes })
  }
  const boxes = (options: readonly BackupFileOption[]) => (
    <div className="backup-file-types">
      {options.map(({ category, text, checkboxDesc }) => (
        <OptionItem
          key={category}
          label={`${text}${checkboxDesc ?? ''}`}
          checked={chosen.includes(category)}
          onClick={() => toggle(category, options)}
        />
      ))}
    </div>
  )
  return (
    <>
      <PreferenceCard
        title={isChat ? 'QQ对话框中保持下载的文件' : '备份格式类型'}
        {...(isChat && { description: 'QQ官方对≥9.9.0版本更改了存储路径，只能备份视频' })}
      >
        {boxes(backupFileTypeConfig.getConfig(type))}
        {chosen.length === 0 && (
          <p className="folder-problem" role="alert">
            请勾选需要备份的文件格式类型
          </p>
        )}
      </PreferenceCard>
      {extend.length > 0 && <PreferenceCard title="QQ 对话框中接收的图片">{boxes(extend)}</PreferenceCard>}
    </>
  )
}
