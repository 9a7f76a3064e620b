import { goTo, startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'

const UID = '1007'

/** The messages about extra storage space, about starting with the computer, and about a new version of the client. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn({ uid: UID })
  const { main, cloud } = running
  const save = picturesOf(main, folder)
  const close = async (dialog: string, button = '.kit-dialog-close') => {
    await main.locator(`${dialog} ${button}`).click()
    await main.waitForSelector(dialog, { hidden: true })
  }
  await main.waitForSelector('.pclogin-award-modal')
  await save('signed-in')
  await close('.pclogin-award-modal-wrap')

  await goTo(main, '/list/img')
  await main.waitForSelector('.operation-banner')
  await save('banner')
  await main.click('.operation-banner-btn')
  await main.waitForSelector('.upload-award-detail')
  await save('progress')
  await main.locator('.explain-hover').click()
  await main.waitForSelector('.explain-content')
  await save('explained')
  await close('.upload-award-detail-wrap')

  const open = (name: string, modalProps: object) =>
    main.evaluate(
      (name, modalProps) => store.dispatch.modal.openModalImmediately({ name, modalProps }),
      name,
      modalProps,
    )
  await open('award_receive', {
    title: '上传奖励',
    capacity: 50 * 2 ** 30,
    expired: Date.now() + 3e9,
  })
  await main.waitForSelector('.award-modal')
  await save('received')
  await close('.award-modal-wrap')
  const drawn = (name: string) => `${cloud.addresses.drive}/static/pictures/${name}.svg`
  const validity = { startTime: Date.now(), endTime: Date.now() + 3e9 }
  await open('right_receive', { ...validity, picture: drawn('receive') })
  await main.waitForSelector('.right-receive')
  await save('for-backups')
  await close('.right-recevie-wrap', '.know-btn')

  await main.evaluate(() => store.dispatch.preference.setAutoLaunchEnable(false))
  await main.evaluate(() => {
    const { userInfo } = store.getState().user
    store.dispatch.user.SET_STATE({ userInfo: { ...userInfo, backup_status: true } })
    return store.dispatch.user.emitLogin()
  })
  await main.waitForSelector('::-p-text(现在打开)')
  await save('start-with-system')
  await main.locator('::-p-text(再想想)').click()
  const descText = '传输更快，断点续传更稳\n图片按日期浏览\n修复了若干问题'
  const client_version = {
    ...{ version: '9.0.0', needUpgradeVersion: '9.0.0', winInstallerUrl: 'https://a.localhost/v' },
    upgradeAlertModal: [{ system: 'others', bgImg: drawn('new-version'), descText }],
  }
  await cloud.steer.post('/settings', { client_version })
  await main.evaluate(() => store.dispatch.sys.initAll())
  await main.waitForSelector('.upgrade-alert-modal .modal-bg')
  await save('new-version')
}
