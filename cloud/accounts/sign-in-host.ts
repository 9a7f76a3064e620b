import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import { landingPage, messengerPage, smsPage } from './pages.ts'
import type { SignIn } from './sign-in.ts'
import { SmsCodes, TOO_MANY_CODES } from './sms.ts'

/**
 * Users sign in with the client's QR code, the messenger's QR code or an SMS. Each way gives the client a ticket, which
 * it exchanges for a session.
 */
export function registerSignInHost(cloud: Cloud, signIn: SignIn, sms: SmsCodes): void {
  const { users } = cloud

  cloud.json('GET /cas/ajax/getTokenForQrcodeLogin', () => ({
    status: 2000000,
    data: { members: { token: signIn.newCode('scan').token } },
  }))

  cloud.json('GET /cas/ajax/getServiceTicketByQrcodeToken', ({ query }) => {
    const code = signIn.findCode(textField(query, 'token', ''))
    if (!code) return { status: 50004002, data: { members: {} } }
    if (!code.ticket) return { status: 50004001, data: { members: {} } }
    return { status: 2000000, data: { members: { service_ticket: code.ticket } } }
  })

  cloud.page('GET /4_zuVu2', ({ query }) => {
    const token = textField(query, 'token', '')
    const code = signIn.findCode(token)
    const users = signIn.isPhone(token, query['sign']) ? cloud.users.list() : []
    return landingPage({ token, state: code ? (code.ticket ? 'done' : 'waiting') : 'expired', users })
  })

  cloud.page('POST /4_zuVu2', ({ query, body }) => {
    const token = textField(body, 'token')
    const done = signIn.isPhone(token, query['sign']) && signIn.confirm(token, textField(body, 'uid'))
    return landingPage({ token, state: done ? 'done' : 'expired', users: [] })
  })

  cloud.page('GET /cas/custom/login', () => smsPage(cloud.addresses.browser))

  cloud.json('POST /cas/custom/sms', ({ body }) => {
    const mobile = textField(body, 'mobile')
    if (!SmsCodes.isMobile(mobile)) return { success: false, msg: '手机号错误' }
    return sms.send(mobile, 'login') ? { success: true } : { success: false, msg: TOO_MANY_CODES }
  })

  cloud.json('POST /cas/custom/verify', ({ body }) => {
    const mobile = textField(body, 'mobile')
    if (!sms.check(mobile, 'login', textField(body, 'code'))) return { success: false, msg: '验证码错误' }
    const user =
      users.byMobile(mobile) ??
      users.create({ mobile, nickname: `用户${mobile.slice(-4)}`, is_real_name: true })
    return { success: true, ticket: signIn.newTicket(user.uid) }
  })

  // The client also requests this address to find out whether it can reach the service. It accepts only a JSON answer.
  cloud.add(
    { answer: reply => reply, refuse: ({ status }) => ({ status }) },
    'GET /account/wxlogin',
    ({ raw }) => {
      if (!raw.headers.accept?.includes('text/html')) {
        return { status: 200, headers: { 'Content-Type': 'application/json' }, body: '{"success":true}' }
      }
      const { token } = signIn.newCode('messenger')
      return {
        status: 200,
        headers: { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' },
        body: messengerPage(token, signIn.address(token)),
      }
    },
  )
}
