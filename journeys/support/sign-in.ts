import type { Page } from 'puppeteer-core'
import type { TestCloud } from '../../cloud/testing.ts'
import { until } from './until.ts'

/** Fetches the login cookies of an account in the same way as the login window does. For tests without that window. */
export async function fetchLoginCookies({ addresses, steer, jorv }: TestCloud, page: Page, uid: string) {
  const get = (path: string) =>
    page.evaluate(
      async url => JSON.parse(new TextDecoder().decode((await client.shell.request({ url })).body)),
      addresses.drive + path,
    )
  const { token } = (await get('/cas/ajax/getTokenForQrcodeLogin')).data.members
  await steer.post('/qr/confirm', { token, uid })
  const ticket = (await get(`/cas/ajax/getServiceTicketByQrcodeToken?token=${token}`)).data.members
  await get(`/desktop/account/login?${new URLSearchParams({ st: ticket.service_ticket, jorv })}`)
}

/**
 * Returns functions for every way to sign in. They use the login window like a user, and confirm its QR codes like the
 * user's phone.
 */
export function signInWays({ steer }: TestCloud, login: Page) {
  /** A page of the service inside the login window. */
  const embedded = (path: string) =>
    until(`the page ${path}`, async () => {
      const targets = login.browser().targets()
      const target = targets.find(target => target.type() === 'webview' && target.url().includes(path))
      return target?.asPage()
    })
  const smsPage = () => embedded('/cas/custom/login')
  /**
   * The tokens of the QR codes that `code` has returned. The service may still list these QR codes when the login
   * window shows a new one.
   */
  const scanned = new Set<string>()
  return {
    choose: (label: string) => login.locator(`[role=tab]::-p-text(${label})`).click(),

    /** Waits until the window shows a new code that can be scanned, and returns its token. */
    async code(way: 'wechat' | 'scan'): Promise<string> {
      const kind = way === 'wechat' ? 'messenger' : 'scan'
      // The service may still list QR codes of login windows that are already closed. So use only a QR code that was
      // made after this login window had opened.
      const opened = await login.evaluate(() => performance.timeOrigin)
      const { token } = await until(`a code to scan (${way})`, async () => {
        const waiting: { token: string; kind: string; made_at: number }[] = (await steer.get('/qr')).body
        return waiting.find(code => code.kind === kind && code.made_at > opened && !scanned.has(code.token))
      })
      scanned.add(token)
      return token
    },
    confirm: (token: string, uid: string) => steer.post('/qr/confirm', { token, uid }),
    messengerPage: () => embedded('/account/wxlogin'),
    smsPage,

    /**
     * Clicks an element of the SMS page, and types a text. The SMS page lies inside the login window, and only that
     * window reacts to mouse and keys.
     */
    async useSmsPage(selector: string, text = ''): Promise<void> {
      const sms = await smsPage()
      await sms.waitForSelector(`${selector}:not(:disabled)`)
      const frame = await placeOf(login, '.login-phone-page')
      const inner = await placeOf(sms, selector)
      await login.mouse.click(frame.x + inner.x + inner.width / 2, frame.y + inner.y + inner.height / 2)
      await login.keyboard.type(text)
    },
    async smsCode(mobile: string): Promise<string> {
      const { code } = await until(`an SMS to ${mobile}`, async () => {
        const { status, body } = await steer.get('/sms', { mobile })
        return status === 200 && body
      })
      return code
    },
  }
}

function placeOf(page: Page, selector: string) {
  return page.$eval(selector, element => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x, y, width, height }
  })
}
