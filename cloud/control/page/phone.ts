import { type Account, act, ask, button, byId, element, type Order, row, show, time, watch } from './parts.ts'

function sendPicture(uid: string): void {
  const path = `/来自手机/照片 ${new Date().toLocaleTimeString('en-GB').replaceAll(':', '-')}.jpg`
  act('POST', '/files', { uid, path, source: 'TRANSFER_FILE_TO_PC' })
}

void watch(async () => {
  const [accounts, codes, sms, orders] = await Promise.all([
    ask<Account[]>('GET', '/accounts'),
    ask<{ token: string; kind: string; address: string; made_at: number }[]>('GET', '/qr'),
    ask<{ mobile: string; code: string; made_at: number }[]>('GET', '/sms'),
    ask<Order[]>('GET', '/orders'),
  ])
  byId('state').textContent = ''

  show(
    'codes',
    codes,
    code =>
      row(
        element('span', { className: 'soft' }, `${time(code.made_at)} ${code.kind}`),
        ...accounts.map(({ uid, nickname, member_type }) =>
          button(nickname, `${uid}, ${member_type}`, () =>
            act('POST', '/qr/confirm', { token: code.token, uid }),
          ),
        ),
        element('a', { href: code.address, target: '_blank', textContent: 'as on the phone' }),
      ),
    'No client shows a valid code. If a text covers the code in the window, the code has expired: click it for a new one.',
  )
  show(
    'sms',
    sms,
    ({ mobile, code, made_at }) =>
      row(element('span', {}, mobile), element('span', { className: 'code' }, code), time(made_at)),
    'Nothing was sent in the last minutes.',
  )
  show(
    'orders',
    orders,
    ({ order_token, product_name, price, uid }) =>
      row(
        element('span', {}, product_name),
        element('span', { className: 'soft' }, `¥${price} · ${uid}`),
        button('pay', 'Pay this order', () => act('POST', `/orders/${order_token}`, { result: 'pay' })),
      ),
    'No order waits for its payment.',
  )
  show(
    'pictures',
    [accounts.map(({ uid, nickname }) => ({ uid, nickname }))],
    people =>
      row(...people.map(({ uid, nickname }) => button(nickname, `To ${uid}`, () => sendPicture(uid)))),
    '',
  )
})
