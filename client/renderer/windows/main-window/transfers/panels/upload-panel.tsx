import { useSelector } from '../../../../store/index.ts'
import { DropPanel } from '../../uploads/drop-section.tsx'
import { EmptyFolder } from '../../uploads/empty-folder.tsx'
import { useTransferUserLook } from '../user-look.ts'
import { MemberSpeedTips } from './member-speed-tips.tsx'
import { TransferPanel } from './transfer-panel.tsx'

export function UploadPanel() {
  const user = useTransferUserLook()
  const activeTab = useSelector(state => state.uploadTask.activeTab)
  return (
    <DropPanel>
      <TransferPanel
        kind="upload"
        user={user}
        tips={<MemberSpeedTips user={user} tabKey={activeTab} />}
        empty={<EmptyFolder />}
      />
    </DropPanel>
  )
}
