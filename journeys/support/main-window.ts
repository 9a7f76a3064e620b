import type { Page } from 'puppeteer-core'
import { startTestCloud, type TestCloud } from '../../cloud/testing.ts'
import { startClient, type TestClient } from './client.ts'
import { signInWays } from './sign-in.ts'

export interface SignedInClient extends AsyncDisposable {
  readonly cloud: TestCloud
  readonly client: TestClient
  readonly main: Page
}

/** The client with a cloud of its own, and the main window of one of its sample users. */
export async function startSignedIn({
  uid = '1001',
  dataDir,
}: {
  uid?: string
  /** Kept at the end. */
  dataDir?: string
} = {}): Promise<SignedInClient> {
  const cloud = await startTestCloud({ seed: 'default', ...(dataDir && { dataDir }) })
  const client = await startClient({ dataDir: cloud.dataDir })
  const ways = signInWays(cloud, await client.page('login-window.html'))
  await ways.choose('Vemlo扫码登录')
  await ways.confirm(await ways.code('scan'), uid)
  const main = await client.page('index.html')
  return {
    cloud,
    client,
    main,
    async [Symbol.asyncDispose]() {
      await client.quit()
      await cloud.close()
    },
  }
}
