import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import { registerAwards } from './awards.ts'
import { Benefits } from './benefits.ts'
import { Coupons } from './coupons.ts'
import { DriveShop } from './drive-shop.ts'
import { FastShop } from './fast-shop.ts'
import { registerMemberPages } from './member-pages.ts'
import { OrderStatus, Orders, type PaymentResult } from './orders.ts'
import { registerPaymentPage } from './payment-page.ts'
import { registerStatic } from './static.ts'
import { settle } from './tiers.ts'

const RESULTS: readonly string[] = ['pay', 'fail', 'expire'] satisfies PaymentResult[]
const isResult = (text: string): text is PaymentResult => RESULTS.includes(text)

export function registerMembership(cloud: Cloud): void {
  const { users } = cloud
  const benefits = new Benefits(cloud)
  const orders = new Orders(cloud, ({ shop }) => (shop === 'fast' ? fastShop : driveShop))
  const driveShop = new DriveShop(cloud, orders, new Coupons(cloud))
  const fastShop = new FastShop(cloud, orders)
  registerAwards(cloud, benefits)
  registerPaymentPage(cloud, orders)
  registerMemberPages(cloud)
  registerStatic(cloud)

  const settleMember = (uid: string): void => {
    benefits.settle(uid)
    const change = settle(users.find(uid)!, cloud.now())
    if (change) users.update(uid, change)
  }
  cloud.everyMinute(() => {
    for (const { uid } of users.list()) settleMember(uid)
  })

  cloud.drive('GET /1/clouddrive/member', ({ uid }) => {
    settleMember(uid)
    const member = users.find(uid)!
    return {
      data: {
        member_type: member.member_type,
        member_status: member.member_status,
        total_capacity: member.total_capacity,
        use_capacity: member.use_capacity,
        is_real_name: member.is_real_name,
        vip_exp_at: member.vip_exp_at,
        super_vip_exp_at: member.super_vip_exp_at,
        z_vip_exp_at: member.z_vip_exp_at,
        mini_vip_exp_at: member.mini_vip_exp_at,
        deep_recycle_stat: {
          recycle_normal_serve_days: 10,
          recycle_svip_serve_days: 30,
          recycle_zvip_serve_days: 60,
        },
      },
    }
  })

  for (const route of ['GET /1/clouddrive/pc/order/status', 'GET /1/fast/member/pc/order/status']) {
    cloud.drive(route, ({ uid, query }) => {
      const order = orders.find(textField(query, 'order_token'))
      if (order?.uid !== uid) return { data: { found: false } }
      // Clients treat an outdated order as a failed one. The payment dialog then loads products and prices again.
      const status = order.status === OrderStatus.outdated ? OrderStatus.failed : order.status
      return { data: { found: true, status } }
    })
  }

  /**
   * The name of a button in the client, such as "homepage_top". If a user opens the payment dialog with this button,
   * the dialog has a special title. "" stands for no button.
   */
  const headerEntry = cloud.settings.define('cashier_header', '')
  cloud.drive(
    'GET /aggregation/home',
    () => ({ data: [{ data: { list: headerEntry() ? [header()] : [] } }] }),
    {
      login: false,
    },
  )
  const header = () => ({
    icon: `${cloud.addresses.drive}/static/pictures/icon-speed.svg`,
    title: '开通会员，极速下载',
    subtitle: '大文件也能很快下完',
    desc: '',
    headerBg: '',
    closeImg: '',
    entry: [headerEntry()],
  })

  cloud.control('GET /orders', () => orders.waiting())
  cloud.control('POST /orders/:order_token', ({ params, body }) => {
    const token = params['order_token']!
    const result = textField(body, 'result')
    if (!isResult(result)) throw new Refusal('FAULTY', `an order can't end in "${result}"`)
    if (!orders.settle(token, result)) throw new Refusal('UNKNOWN', 'no such order waits', { status: 404 })
  })
}
