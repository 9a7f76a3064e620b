import { useEffect } from 'react'
import { dispatch, store, useSelector } from '../../../../store/index.ts'
import { DropPanel } from '../../uploads/drop-section.tsx'
import { useTransferUserLook } from '../user-look.ts'
import { DownloadEmpty } from './download-empty.tsx'
import { LongPressTrigger } from './long-press-trigger.tsx'
import { TransferPanel } from './transfer-panel.tsx'

export function DownloadPanel() {
  const user = useTransferUserLook()
  const activeTab = useSelector(state => state.downloadTask.activeTab)
  const joined = useSelector(state => state.downloadTask.joined)
  useEffect(() => {
    if (!joined) return
    void dispatch.downloadTask.fetchDownloadFlow()
    const { privilegeABTest } = store.getState().downloadTask
    if (privilegeABTest?.['open'] === '1') void dispatch.downloadTask.fetchDownloadAccelCoupon()
  }, [joined])
  return (
    <DropPanel>
      <LongPressTrigger className="test-speed-button" action={() => void dispatch.downloadTask.testSpeed()} />
      <TransferPanel
        kind="download"
        className="download-panel"
        user={user}
        empty={<DownloadEmpty emptyType={activeTab} user={user} />}
      />
    </DropPanel>
  )
}
