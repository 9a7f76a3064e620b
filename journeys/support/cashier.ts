import type { SignedInClient } from './main-window.ts'
import { scan } from './phone.ts'
import { until } from './until.ts'

/**
 * Lets a test buy memberships. It uses the payment dialog of the main window, and pays like a
 * phone that scans the payment code.
 */
export function cashierOf({ main, cloud }: SignedInClient) {
  const isClosed = () => main.waitForSelector('.cashier', { hidden: true })
  /** Scans the payment code until it leads to a page with all of these texts, and returns the address of this page. */
  const scanned = (...texts: string[]): Promise<string> =>
    until(`a code for ${texts.join(', ')}`, async () => {
      // On a busy machine, an answer can come too late. Then try again.
      await (await main.$('.cashier-retry:enabled::-p-text(重试)'))?.evaluate(button =>
        (button as HTMLElement).click(),
      )
      const url = await scan(main, '.pay-code')
      const page = url?.startsWith('http') && (await cloud.guest.get(url)).body
      return page && texts.every(text => page.includes(text)) ? url : undefined
    })
  return {
    isClosed,
    scanned,
    open: () => main.locator('.pc-member-entrance').click(),
    async close(): Promise<void> {
      await main.locator('.cashier-close').click()
      await isClosed()
    },
    choose: (product: string) => main.locator(`[data-product-id="${product}"]`).click(),
    textOf: (selector: string) => main.$eval(selector, ({ textContent }) => textContent),
    /**
     * Waits until the payment dialog shows a new payment code. `before` is the address of the page to which the old
     * payment code led.
     */
    another: (before: string, ...texts: string[]) =>
      until('a new payment code', async () => {
        const url = await scanned(...texts)
        return url === before ? undefined : url
      }),
    /**
     * Presses a button on the payment page that a phone opens by scanning the payment code. `url` is the address of
     * this page.
     */
    press: (url: string, result: 'pay' | 'fail' | 'expire') =>
      cloud.guest.send('POST', url, { body: `result=${result}` }),
  }
}
