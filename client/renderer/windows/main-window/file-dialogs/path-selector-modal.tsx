import {
  FolderPicker,
  type FolderPickerProps,
  type PickingProps,
} from '../../../controls/folder-picker/folder-picker.tsx'
import { dispatch } from '../../../store/index.ts'

type PathSelectorModalProps = Omit<FolderPickerProps, 'createFolder' | 'renameFolder'>

const createFolder: PickingProps['createFolder'] = async request =>
  (await dispatch.file.createFolder(request)).data.fid

/** The picker over the drive's lists, which show its new folders at once. */
export function PathSelectorModal(props: PathSelectorModalProps) {
  return <FolderPicker createFolder={createFolder} renameFolder={dispatch.file.rename} {...props} />
}
