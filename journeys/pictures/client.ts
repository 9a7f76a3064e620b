import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startCloud } from '#cloud'
import { startClient } from '../../tools/lib/client.ts'
import { PageFinder } from '../support/shell.ts'

/** Takes a picture of the first window that a new user sees. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  const dataDir = await mkdtemp(join(tmpdir(), 'pictures-client-'))
  const cloud = await startCloud({ dataDir })
  const client = startClient({ dataDir, args: ['--headless', '--debug-port'] })
  const pages = new PageFinder(dataDir)
  try {
    const page = await pages.findWhere(() => true, 'the first window')
    await page.screenshot({ path: join(folder, 'first-window.png') })
  } finally {
    await pages.close()
    if (client.exitCode === null && client.kill()) await once(client, 'exit')
    await cloud.close()
    await rm(dataDir, { recursive: true, maxRetries: 5 })
  }
}
