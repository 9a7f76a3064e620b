import { promote } from '../support/activities.ts'
import { startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'

const UID = '1001'

/**
 * The service's promotions: beside the lists, in a dialog, in the corner of the screen, and as a guide beside a button.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using signedIn = await startSignedIn({ uid: UID })
  const { cloud, client, main } = signedIn
  const take = picturesOf(main, folder)
  const refresh = () => main.evaluate(() => store.dispatch.user.updateAllInfo())
  const subtitle_data = [{ subtitle: '拖进来，或者点这里' }, { subtitle: '断网也能接着传' }]
  promote(cloud, UID, {
    pc_left_activity: [{ activity_key: 'card' }],
    pc_notify_activity: [{ activity_key: 'notice', first_time: 0.01 }],
    pc_guide_list: [
      {
        activity_key: 'uploadGuide',
        key: 'g',
        title: '传文件',
        is_newpeople: '1',
        subtitle_data,
        action_type: '4',
      },
    ],
  })
  await refresh()
  const notice = await client.page('modal-activity-notice.html')
  await notice.waitForSelector('.activity-notice-picture img')
  await take('notice', notice)
  await main.waitForSelector('.guide-container-btn')
  await take('card-and-guide')
  await main.click('.guide-container .close-btn')
  promote(cloud, UID, { pc_modal_activity: [{ activity_key: 'dialog' }] })
  await refresh()
  await main.waitForSelector('.activity-modal-container img')
  await take('dialog')
}
