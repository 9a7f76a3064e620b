import type { Cloud } from '../core/cloud.ts'
import { webPage } from '../core/web-page.ts'

const STYLE = `
  main { max-width: 720px; margin: 0 auto; padding: 32px 24px 48px; }
  h1 { margin: 0 0 20px; font-size: 24px; line-height: 1.4; }
  h2 { margin: 24px 0 4px; font-size: 16px; }
  p { margin: 0; color: #454d5c; }
`

type Section = readonly [title: string, text: string]

/** The agreements that users accept by paying. */
const AGREEMENTS: Readonly<Record<'members' | 'renewal' | 'payment', readonly [string, ...Section[]]>> = {
  members: [
    '会员协议',
    ['会员服务', '会员在有效期内享有所购等级的空间、下载、上传和回收站权益。各等级的区别见会员权益页。'],
    [
      '生效与到期',
      '支付成功后立即生效。续费或升级时，尚未用完的时间会保留。到期后恢复为普通用户，已存的文件不会删除；超出空间时，需先清理才能继续上传。',
    ],
    ['优惠', '首次开通优惠和优惠券每个账号只能使用一次，以支付页显示的价格为准。'],
    ['账号', '会员权益只属于购买时登录的账号，不能转让或转移到其他账号。'],
  ],
  renewal: [
    '自动续费协议',
    [
      '什么是自动续费',
      '选择“连续包月”“连续包季”或“连续包年”，即同意在每个周期结束时，按当时的原价自动续订下一个周期。',
    ],
    ['扣款', '首个周期按支付页显示的价格扣款，之后按商品原价扣款。扣款失败时，会员在到期后停止。'],
    ['取消', '可以随时取消，取消后当前周期仍然有效，到期后不再扣款。'],
  ],
  payment: [
    '付费授权协议',
    ['授权内容', '您授权支付服务在自动续费到期时，从您选择的支付账户中扣除当期费用。'],
    ['授权范围', '授权只用于您所购买的会员商品，金额不超过该商品的原价。'],
    ['解除授权', '您可以随时在支付账户中解除授权。解除后不再扣款，已支付的周期不受影响。'],
  ],
}

const TIERS = ['普通用户', '迷你会员', '超级会员', '至臻会员']
const RIGHTS: readonly (readonly [string, ...string[]])[] = [
  ['网盘空间', '10 GB', '2 TB', '6 TB', '12 TB'],
  ['单文件大小', '1 GB', '2 GB', '40 GB', '100 GB'],
  ['极速下载', '每月限次', '每月限次', '不限次', '不限次'],
  ['回收站保留', '10 天', '10 天', '30 天', '60 天'],
]

export function registerMemberPages(cloud: Cloud): void {
  for (const [name, [title, ...sections]] of Object.entries(AGREEMENTS)) {
    const texts = sections.map(([heading, text]) => `<h2>${heading}</h2><p>${text}</p>`).join('')
    const html = webPage({ title, style: STYLE, content: `<main><h1>${title}</h1>${texts}</main>` })
    cloud.page(`GET /pages/${name}`, () => html)
  }
  const rights = rightsPage()
  cloud.page('GET /pages/rights', () => rights)
}

function rightsPage(): string {
  const cells = (row: readonly string[]) => row.map(text => `<td>${text}</td>`).join('')
  const rows = RIGHTS.map(
    ([name, ...values]) => `<tr><th scope="row">${name}</th>${cells(values)}</tr>`,
  ).join('')
  return webPage({
    title: '会员权益',
    style: `${STYLE}
      table { width: 100%; border-spacing: 0; text-align: center; table-layout: fixed; }
      th, td { padding: 14px 4px; border-bottom: 1px solid #edf0f6; }
      th[scope=row] { padding-left: 0; color: #6b7485; font-weight: 400; text-align: left; }
      thead :is(td, th) { border: 0; font-weight: 600; }
      :is(th, td):nth-child(4) { background: #f3f6ff; }
      thead th:nth-child(4) { border-radius: 12px 12px 0 0; color: #3a6bff; }
      tr:last-child td:nth-child(4) { border-radius: 0 0 12px 12px; }
      tbody tr:last-child > * { border-bottom: 0; }
      .note { margin-top: 20px; color: #6b7485; font-size: 12px; }
      @media (max-width: 480px) { main { padding: 24px 16px; } th, td { font-size: 12px; } }
    `,
    content: `<main><h1>会员权益</h1>
      <table><thead><tr><td></td>${TIERS.map(tier => `<th scope="col">${tier}</th>`).join('')}</tr></thead><tbody>${rows}</tbody></table>
      <p class="note">在客户端打开收银台，扫码即可开通，支付后立即生效。</p></main>`,
  })
}
