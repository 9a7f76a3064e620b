import type { UploadPosition } from '#shared/user-preference.ts'
import { createDriveFolder, renameFile } from '../../api/files.ts'
import { FolderPicker, type PickingProps } from '../../controls/folder-picker/folder-picker.tsx'
import { KitProvider } from '../../look/kit.tsx'
import './drive-folder-picker.css'

interface DriveFolderPickerProps {
  readonly visible: boolean
  readonly close: () => void
  readonly onPick: (where: UploadPosition['where']) => void
}

const createFolder: PickingProps['createFolder'] = async request =>
  (await createDriveFolder(request)).data.fid

/**
 * This dialog needs a large library of controls that the settings don't use otherwise. So the dialog is loaded only
 * when the user opens it.
 */
export function DriveFolderPicker({ visible, close, onPick }: DriveFolderPickerProps) {
  return (
    <KitProvider>
      <FolderPicker
        visible={visible}
        close={close}
        modalTitle="设置默认路径"
        className="setting-path-selector-modal"
        createFolder={createFolder}
        renameFolder={renameFile}
        onSyncConfirm={({ pathInfos }) => onPick(pathInfos)}
      />
    </KitProvider>
  )
}
