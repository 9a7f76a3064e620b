import { Popover, Tooltip } from 'antd'
import { useEffect, useState } from 'react'
import { envConfig } from '#shared/env-config.ts'
import { titleOfShare } from '#shared/formats/shares.ts'
import { NAV_NAMES } from '#shared/navigation/lists.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { countChosen } from '../../../controls/choice.ts'
import { FileButton } from '../../../controls/folder-picker/file-button.tsx'
import { getFileIcon } from '../../../icons/file-icons.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { CommonModal } from '../../../modals/frames.tsx'
import { dispatch, useSelector } from '../../../store/index.ts'
import { PathSelectorModal } from '../../file-dialogs/path-selector-modal.tsx'
import { endLinkNotice } from '../link-notice.ts'
import warning from '../pictures/warning.svg'
import { getShareLogParams } from '../share-link.ts'
import { openShareReport } from './open-dialogs.ts'
import { saveShareFiles } from './save-share-files.ts'
import { ShareFileList } from './share-file-list.tsx'
import './share-link-modal.css'

/** What somebody else shares: the user looks through it and saves what he wants. */
export function ShareLinkModal({ visible, close }: DialogProps) {
  const share = useSelector(state => state.share)
  const folder = useSelector(({ user }) => user.fastRootDirInfo)
  const { pwdid, author, expireText, detailInfo, choice, extraSourceParams, isLoading } = share
  const target = useSaveFolder(visible, folder)
  const [isPicking, setPicking] = useState(false)
  const [saving, setSaving] = useState('')
  const chosen = countChosen(choice, detailInfo?.metadata._total ?? 0)
  const record = detailInfo?.share
  const list = detailInfo?.list ?? []
  const about = {
    ...getShareLogParams(record?.first_file, list),
    pwdid,
    ori_entry: extraSourceParams['entry'] ?? '',
    share_url_type: extraSourceParams['act'] ?? 'other',
    pop_from: extraSourceParams['pop_from'] ?? '',
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another share is another dialog.
  useEffect(() => {
    setPicking(false)
    if (!visible) return
    endLinkNotice()
    appQuenta.exposure('pop_share_file_show', { c: 'pop', d: 'share_file', ...about })
  }, [visible, pwdid])

  async function save() {
    if (saving === pwdid) return
    setSaving(pwdid)
    await saveShareFiles(target.fid, about)
    setSaving(id => (id === pwdid ? '' : id))
  }

  function report() {
    appQuenta.click('function_complain', { c: 'function', d: 'complain' })
    if (envConfig.reportShareUrl) openShareReport({ pwdid })
    else void dispatch.user.gotoHelperPage()
  }

  return (
    <CommonModal
      isUnasked
      visible={visible}
      close={close}
      title="查看复制的分享链接"
      width={720}
      wrapClassName="share-list-modal"
      footer={
        <div className="footer-box">
          <div className="save-path">
            云转存至：
            <Tooltip
              title={target.path}
              placement="bottomRight"
              arrow={false}
              classNames={{ root: 'share-path-name-hover' }}
            >
              <button
                type="button"
                className="path-info"
                onClick={() => {
                  appQuenta.click('pop_share_path_click', { c: 'pop', d: 'share_path', ...about })
                  setPicking(true)
                }}
              >
                <span className="path-name">{target.path}</span>
                <span className="path-choice" />
              </button>
            </Tooltip>
          </div>
          <FileButton
            type="primary"
            className="btn-save"
            disabled={chosen === 0 || isLoading}
            loading={saving === pwdid}
            onClick={save}
          >
            保存到网盘
          </FileButton>
        </div>
      }
    >
      <div className="share-content">
        <div className="share-info">
          <div className="file-info-icon">
            {record && (
              <img src={getFileIcon(record.first_file ?? list[0] ?? {}, { ignoreThumbnail: true })} alt="" />
            )}
          </div>
          <div className="file-info-bottom">
            <div className="file-tit-wrap">
              <span className="file-tit" title={record && titleOfShare(record)}>
                {record && titleOfShare(record)}
              </span>
              {record?.partial_violation && <FilteredFilesPopover pwdid={pwdid} />}
            </div>
            <div className="file-info-desc">
              <img
                className="user-avatar"
                src={
                  /^https?:/.test(author.avatar_url) ? shell.pictureUrl(author.avatar_url) : author.avatar_url
                }
                alt=""
              />
              <span className="owner">{author.nick_name}的分享</span>
              <span className="span-divider" />
              <span>共{record?.file_num ?? 0}个文件</span>
              {expireText && (
                <>
                  <span className="span-divider" />
                  <span>{expireText}</span>
                </>
              )}
              <span className="span-divider" />
              <button type="button" className="report-btn" onClick={report}>
                投诉
              </button>
            </div>
          </div>
        </div>
        <ShareFileList />
      </div>
      <PathSelectorModal
        visible={isPicking}
        close={() => setPicking(false)}
        modalTitle="保存到..."
        defaultPathInfo={{ pathName: target.path, folderFid: target.fid }}
        onSyncConfirm={({ fid, pathName }) => target.choose({ fid, path: pathName })}
      />
    </CommonModal>
  )
}

/** Each opening begins with the folder that the service keeps for shares. */
function useSaveFolder(visible: boolean, start: { readonly pdir_fid: string; readonly pdir_name: string }) {
  const [chosen, setChosen] = useState<{ fid: string; path: string }>()
  useEffect(() => {
    if (!visible) return
    setChosen(undefined)
    // The user may have deleted it since; then the service makes another one.
    void dispatch.user.fetchFastParentDir()
  }, [visible])
  const { fid, path } = chosen ?? {
    fid: start.pdir_fid || '0',
    path: [NAV_NAMES.ALL, start.pdir_name].filter(Boolean).join('/'),
  }
  return { fid, path, choose: setChosen }
}

const NOTICED_MS = 500

/** The service left out what may not be shared. */
function FilteredFilesPopover({ pwdid }: { readonly pwdid: string }) {
  useEffect(() => {
    const timer = setTimeout(
      () => appQuenta.exposure('break_rule_icon_show', { c: 'break_rule', d: 'show', pwdid }),
      NOTICED_MS,
    )
    return () => clearTimeout(timer)
  }, [pwdid])
  return (
    <Popover
      placement="bottom"
      classNames={{ root: 'illegal-file-popover' }}
      content={
        <div className="illegal-file-title">
          <img src={warning} width={14} height={14} alt="" />
          部分文件被过滤
        </div>
      }
    >
      <img className="illegal-file-icon" src={warning} alt="部分文件被过滤" />
    </Popover>
  )
}
