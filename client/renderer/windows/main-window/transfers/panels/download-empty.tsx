import { clsx } from 'clsx'
import { envConfig } from '#shared/env-config.ts'
import { EListType } from '#shared/navigation/lists.ts'
import { getEmptyPicture } from '../../../../icons/pictures.ts'
import { useSelector } from '../../../../store/index.ts'
import type { TransferTab } from '../../../../store/transfers/transfer-lists.ts'
import type { TransferUserLook } from '../user-look.ts'
import './download-empty.css'

interface DownloadEmptyProps {
  readonly emptyType: TransferTab
  readonly user: TransferUserLook
}

export function DownloadEmpty({ emptyType, user }: DownloadEmptyProps) {
  const spl = useSelector(state => state.downloadTask.privilege.fastDLQuota.spl)
  return (
    <div className={clsx('download-empty', user.vipCls)}>
      <div className="empty-img-wrap">
        <img className="empty-img" src={getEmptyPicture(EListType.DOWNLOAD)} alt="" />
      </div>
      <div className="download-empty-title">
        {emptyType === 'running' ? '暂无下载任务' : '暂无已完成任务'}
        {envConfig.enableRecentModule && (
          <>
            ，去看看
            <a className="go-see-recent" href="#/list/recent">
              最近
            </a>
            新增的文件吧
          </>
        )}
      </div>
      {spl !== 'off' && <div className="download-empty-tips">极速下载通道准备就绪</div>}
    </div>
  )
}
