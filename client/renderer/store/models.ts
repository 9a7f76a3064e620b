import { appInfoModel } from './app-model.ts'
import { dropdownMenuModel } from './dropdown-menu-model.ts'
import { fileModel } from './lists/file-model.ts'
import { previewModel } from './lists/preview-model.ts'
import { recentModel } from './lists/recent-model.ts'
import { modalModel } from './modal-model.ts'
import { popoverModel } from './popover-model.ts'
import { preferenceModel } from './preference-model.ts'
import { routeModel } from './route-model.ts'
import { sysModel } from './sys-model.ts'
import { tipsModel } from './tips-model.ts'
import { downloadModel } from './transfers/download-model.ts'
import { uploadModel } from './transfers/upload-model.ts'
import { userModel } from './user/user-model.ts'

/** The models that all screens share. Their names are also the keys of the state and of `dispatch`. */
export const models = {
  route: routeModel,
  modal: modalModel,
  user: userModel,
  preference: preferenceModel,
  sys: sysModel,
  app: appInfoModel,
  popover: popoverModel,
  dropdownMenu: dropdownMenuModel,
  file: fileModel,
  recent: recentModel,
  preview: previewModel,
  tips: tipsModel,
  uploadTask: uploadModel,
  downloadTask: downloadModel,
}
