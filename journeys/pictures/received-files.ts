import { startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'

const UID = '1001'

/** Dialogs about files that come from the phone and from web pages. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn({ uid: UID })
  const { main, cloud } = running
  const save = picturesOf(main, folder)
  const { tree } = cloud.files
  const fids = tree.children(UID, tree.byPath(UID, '手机相册')!.fid).map(({ fid }) => fid)
  const push = (fid_list: readonly string[], more: object = {}) =>
    cloud.steer.post('/push', {
      uid: UID,
      message: {
        type: 'user_behavior',
        behavior_source: 'SEND_TO_PC',
        device_info: { device_name: '小满的手机' },
        fid_list,
        ...more,
      },
    })
  const close = async (dialog = '.receiving-file-modal') => {
    await main.locator(`${dialog} .kit-dialog-close`).click()
    await main.waitForSelector(dialog, { hidden: true })
  }
  await main.waitForSelector('.list-row')
  await push(fids.slice(0, 1))
  await main.waitForSelector('.single-file-content')
  await save('one')
  await close()
  await push([...fids.slice(1, 4), 'nothing-known', ...fids.slice(5, 9)])
  await main.waitForSelector('.multiple-file-content')
  await save('several')
  await main.locator('.open-file').click()
  await main.waitForSelector('.image-viewer .real-img')
  await save('picture-over-dialog')
  await main.keyboard.press('Escape')
  await close()
  await push(fids.slice(2, 3), { behavior_source: 'CAMERA_TRANSFER' })
  await main.waitForSelector('.camera-transfer-content')
  await save('camera')
  await close('.camera-transfer-modal')
  await push(fids.slice(0, 3), { type: 'web_download_jump', extra: {} })
  await main.waitForSelector('.download-continue-modal .file-info')
  await save('download')
}
