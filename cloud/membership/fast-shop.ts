import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { numberField, textField } from '../core/fields.ts'
import { GIB } from '../core/users.ts'
import { orderReply } from './drive-shop.ts'
import type { Order, Orders, Shop, Wish } from './orders.ts'
import { DAY } from './tiers.ts'

/** Prices in cents. */
const PRODUCTS = [
  {
    product_id: 'fast-month-renewed',
    product_name: '连续包月',
    subscribe_level: 'MONTH',
    days: 30,
    price: 1200,
    original_price: 1500,
  },
  {
    product_id: 'fast-year-renewed',
    product_name: '连续包年',
    subscribe_level: 'YEAR',
    days: 365,
    price: 11_800,
    original_price: 15_800,
  },
]
const LARGEST_FILE = 40 * GIB
const PAY_TYPES = ['ALIPAY_SIGN', 'WEIXIN_SIGN']

interface FastMember {
  uid: string
  subscribe_level: string
  expired_at: number
}

/** Memberships of the fast-transfer service. */
export class FastShop implements Shop {
  private readonly cloud: Cloud

  constructor(cloud: Cloud, orders: Orders) {
    this.cloud = cloud
    cloud.db.migrate('fast-members', [
      `CREATE TABLE fast_members (
        uid TEXT PRIMARY KEY,
        subscribe_level TEXT NOT NULL,
        expired_at INTEGER NOT NULL
      ) WITHOUT ROWID`,
    ])
    cloud.users.onLargestFile(uid => (this.member(uid) ? LARGEST_FILE : 0))
    cloud.onSeed(seed => {
      if (seed === 'default')
        this.store({ uid: '1009', subscribe_level: 'MONTH', expired_at: cloud.now() + 30 * DAY })
    })

    cloud.drive('GET /1/transfer/member', ({ uid }) => {
      const member = this.member(uid)
      if (!member) return { data: { member_type: 'FAST_NOR', member_detail: {} } }
      const { subscribe_level, expired_at } = member
      const detail = { subscribe_status: 'SIGNED', subscribe_level, expired_at }
      return { data: { member_type: 'FAST_SVIP', member_detail: { FAST_SVIP: detail } } }
    })

    cloud.drive('POST /1/fast/member/pc/products/sold/scene', ({ query, body }) => {
      const products = PRODUCTS.map(({ days: _days, ...product }) => ({
        ...product,
        member_type: 'FAST_SVIP',
        product_type: 'SUBSCRIBE',
        product_version: '1',
        pay_types: PAY_TYPES,
        discount_info: [],
      }))
      return {
        data: { products: { [textField({ ...query, ...body }, 'scene', 'main')]: products }, coupons: {} },
        timestamp: cloud.now(),
      }
    })

    cloud.drive('POST /1/fast/member/pc/preorder', ({ uid, body }) => {
      const terms = this.terms({
        uid,
        product_id: textField(body, 'product_id'),
        pay_type: textField(body, 'pay_type'),
        price: numberField(body, 'pay_price', 0) / 100,
      })
      return { data: orderReply(cloud, orders.create(terms)), timestamp: cloud.now() }
    })
  }

  terms({ uid, product_id, pay_type, price }: Wish) {
    const product = PRODUCTS.find(item => item.product_id === product_id)
    if (!product) throw new Refusal(33010, '商品已下架')
    if (!PAY_TYPES.includes(pay_type)) throw new Refusal(33008, '支付方式不正确')
    if (this.member(uid)?.subscribe_level === product.subscribe_level)
      throw new Refusal(33006, '已经存在订阅')
    if (price !== product.price / 100) throw new Refusal(33005, '优惠已失效')
    return {
      uid,
      shop: 'fast',
      product_id,
      product_name: `快传会员 ${product.product_name}`,
      pay_type,
      price,
      coupon_id: '',
    }
  }

  deliver({ uid, product_id }: Order): void {
    const { subscribe_level, days } = PRODUCTS.find(product => product.product_id === product_id)!
    const start = Math.max(this.cloud.now(), this.member(uid)?.expired_at ?? 0)
    this.store({ uid, subscribe_level, expired_at: start + days * DAY })
  }

  private member(uid: string): FastMember | undefined {
    return this.cloud.db.get(
      'SELECT * FROM fast_members WHERE uid = ? AND expired_at > ?',
      uid,
      this.cloud.now(),
    )
  }

  private store({ uid, subscribe_level, expired_at }: FastMember): void {
    this.cloud.db.run(
      'INSERT OR REPLACE INTO fast_members VALUES (?, ?, ?)',
      uid,
      subscribe_level,
      expired_at,
    )
  }
}
