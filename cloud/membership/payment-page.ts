import { escapeMarkup } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import { webPage } from '../core/web-page.ts'
import { type Order, OrderStatus, type Orders, type PaymentResult } from './orders.ts'

const BUTTONS: Readonly<Record<PaymentResult, string>> = {
  pay: '确认支付',
  fail: '支付失败',
  expire: '让订单过期',
}

/**
 * The page that opens when somebody scans the payment dialog's QR code. There is no payment service: three buttons
 * decide how the payment ends.
 */
export function registerPaymentPage(cloud: Cloud, orders: Orders): void {
  const show = (token: string): string => {
    const order = orders.find(token)
    if (order?.status !== OrderStatus.waiting) return endPage(order)
    return payPage(order, cloud.users.find(order.uid)?.nickname ?? '', order.ends_at - cloud.now())
  }
  cloud.page('GET /pay/:order_token', ({ params }) => show(params['order_token']!))
  cloud.page('POST /pay/:order_token', ({ params, body }) => {
    const token = params['order_token']!
    const result = textField(body, 'result', '')
    if (Object.hasOwn(BUTTONS, result)) orders.settle(token, result as PaymentResult)
    return show(token)
  })
}

const STYLE = `
  body { min-height: 100vh; min-height: 100dvh; display: flex; flex-direction: column; background: linear-gradient(#eaf0ff, #f6f8fc 260px); }
  main { width: 100%; max-width: 420px; margin: auto; padding: 20px; }
  .card { padding: 28px 24px 24px; border-radius: 20px; background: #fff; box-shadow: 0 8px 32px rgb(44 82 180 / .08); text-align: center; }
  h1 { margin: 0; font-size: 15px; font-weight: 500; }
  .price { margin: 2px 0 20px; font-size: 44px; font-weight: 700; line-height: 1.3; font-variant-numeric: tabular-nums; letter-spacing: -.02em; }
  .price small { margin-right: 4px; font-size: 24px; }
  dl { display: grid; grid-template-columns: auto 1fr; gap: 10px 16px; margin: 0 0 24px; padding: 16px 0 0; border-top: 1px solid #edf0f6; text-align: left; }
  dt { color: #6b7485; }
  dd { margin: 0; overflow: hidden; text-align: right; text-overflow: ellipsis; white-space: nowrap; }
  time { font-variant-numeric: tabular-nums; }
  .pay { width: 100%; height: 48px; border-radius: 24px; background: #3a6bff; color: #fff; font-size: 16px; font-weight: 600; }
  .pay:hover { background: #2f5ce6; }
  .others { display: flex; justify-content: center; gap: 8px; margin-top: 12px; }
  .others button { padding: 8px 12px; background: none; color: #6b7485; }
  .others button:hover { background: #f4f6fb; color: #1c2330; }
  button:focus-visible { outline: 2px solid #3a6bff; outline-offset: 2px; }
  .sign { width: 64px; height: 64px; margin: 8px auto 16px; border-radius: 50%; color: #fff; }
  .end h1 { margin-bottom: 4px; font-size: 20px; font-weight: 600; }
  .end p { margin: 0; color: #6b7485; }
`

function payPage(order: Order, nickname: string, left: number): string {
  const app = order.pay_type.startsWith('WEIXIN') ? '微信支付' : '支付宝'
  const rows = [
    ['商品', escapeMarkup(order.product_name)],
    ['账号', escapeMarkup(nickname || order.uid)],
    ['支付方式', app],
    ['剩余时间', `<time>${clock(left)}</time>`],
  ]
  const button = (result: PaymentResult, look = '') =>
    `<button name="result" value="${result}"${look}>${BUTTONS[result]}</button>`
  return webPage({
    title: '确认支付',
    style: STYLE,
    content: `<main><form method="post" class="card">
      <h1>Vemlo网盘</h1>
      <div class="price"><small>¥</small>${order.price.toFixed(2)}</div>
      <dl>${rows.map(([name, value]) => `<dt>${name}</dt><dd>${value}</dd>`).join('')}</dl>
      ${button('pay', ' class="pay"')}
      <div class="others">${button('fail')}${button('expire')}</div>
    </form></main>`,
    script: `
      const end = performance.now() + ${left}
      const time = document.querySelector('time')
      setInterval(() => {
        const left = Math.max(0, Math.ceil((end - performance.now()) / 1000))
        time.textContent = Math.floor(left / 60) + ':' + String(left % 60).padStart(2, '0')
        if (left === 0) location.replace(location.href)
      }, 250)
    `,
  })
}

function clock(ms: number): string {
  const seconds = Math.ceil(ms / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

const ENDS = {
  paid: ['支付成功', '会员已生效，请回到电脑继续使用。', '#22a06b', 'M20 33l8 8 16-18'],
  failed: ['支付失败', '没有扣款。请在电脑上重新扫码支付。', '#e5484d', 'M23 23l18 18M41 23L23 41'],
  outdated: ['订单已失效', '没有扣款，请以电脑上的最新价格为准。', '#8b94a5', 'M32 19v16M32 44v.5'],
  gone: ['订单已过期', '电脑上已换成新的二维码，请重新扫码。', '#8b94a5', 'M32 19v14l9 5'],
} as const

const END_OF: Readonly<Record<number, keyof typeof ENDS>> = {
  [OrderStatus.paid]: 'paid',
  [OrderStatus.failed]: 'failed',
  [OrderStatus.outdated]: 'outdated',
}

function endPage(order: Order | undefined): string {
  const [title, text, colour, sign] = ENDS[order ? END_OF[order.status]! : 'gone']
  return webPage({
    title,
    style: STYLE,
    content: `<main><div class="card end" role="status">
      <svg class="sign" viewBox="0 0 64 64" style="background: ${colour}" fill="none" stroke="currentColor" stroke-width="5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${sign}"/></svg>
      <h1>${title}</h1><p>${text}</p>
    </div></main>`,
  })
}
