import {
  FolderPicker,
  type FolderPickerProps,
  type PickingProps,
} from '../../../controls/folder-picker/folder-picker.tsx'
import { dispatch } from '../../../store/index.ts'

type PathSelectorModalProps = Omit<FolderPickerProps, 'createFolder' | 'renameFolder'>

const createFolder: PickingProps['createFolder'] = async request =>
  (await dispatch.file.createFolder(request)).data.fid

/**
 * The dialog in which the user picks a folder of the drive. If the user creates or renames a folder in the dialog, the
 * window's file lists show the change at once.
 */
export function PathSelectorModal(props: PathSelectorModalProps) {
  return <FolderPicker createFolder={createFolder} renameFolder={dispatch.file.rename} {...props} />
}
