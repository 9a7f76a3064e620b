import { join } from 'node:path'
import { atRest } from '../support/at-rest.ts'
import { goTo, startSignedIn } from '../support/main-window.ts'

/**
 * Takes pictures of two lists: saved links, and files from the phone. Each list is shown once with entries and once
 * empty.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  for (const uid of ['1001', '1004']) {
    await using running = await startSignedIn({ uid })
    const { main } = running
    const save = async (name: string) => {
      await atRest(main)
      await main.screenshot({ path: join(folder, `${name}${uid === '1001' ? '' : '-empty'}.png`) })
    }
    await goTo(main, '/transport/cloud')
    await main.waitForSelector(uid === '1001' ? '.task-item' : '.cloud-empty')
    await main.locator('.panel-tab::-p-text(进行中)').click()
    await save('cloud-running')
    await main.locator('.panel-tab::-p-text(已完成)').click()
    await save('cloud-finished')
    await goTo(main, '/transport/file_transfer')
    await main.waitForSelector(uid === '1001' ? '.content-item' : '.empty-image')
    await save('from-phone')
  }
}
