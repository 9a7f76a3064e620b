import type { Page } from 'puppeteer-core'
import { startTestCloud } from '../../cloud/testing.ts'
import { startClient } from '../support/client.ts'
import { median } from '../support/median.ts'
import { signInWays } from '../support/sign-in.ts'
import { until } from '../support/until.ts'

const STARTS = 7

/** Measures the time from the opening of the login window until its QR code can be scanned. */
export async function bench(): Promise<void> {
  const cloud = await startTestCloud({ seed: 'default' })
  const times: number[] = []
  try {
    for (let start = 0; start < STARTS; start++) {
      await using client = await startClient({ dataDir: cloud.dataDir })
      const login = await client.page('login-window.html')
      const code = await signInWays(cloud, login).messengerPage()
      times.push((await firstPicture(code)) - (await login.evaluate(() => performance.timeOrigin)))
    }
  } finally {
    await cloud.close()
  }
  console.log(
    `the code is there ${median(times).toFixed()} ms after the window, at worst ${Math.max(...times).toFixed()} ms (goal 1000)`,
  )
}

/**
 * Returns when the page was first painted, in ms since 1970. The QR code is already visible then, so the user can scan
 * it from this moment on.
 */
function firstPicture(page: Page): Promise<number> {
  return until('a picture', () =>
    page.evaluate(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint')
      return paint && performance.timeOrigin + paint.startTime
    }),
  )
}
