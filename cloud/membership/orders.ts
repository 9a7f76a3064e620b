import { randomBytes } from 'node:crypto'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'

/** `outdated`: the user has paid another order. Therefore they can no longer buy this product at this price. */
export const OrderStatus = { waiting: 0, paid: 1, failed: 2, outdated: 3 } as const

export interface Order {
  order_token: string
  uid: string
  /** The service that sells the product: "drive" or "fast". */
  shop: string
  product_id: string
  product_name: string
  pay_type: string
  /** In yuan. */
  price: number
  coupon_id: string
  status: number
  made_at: number
  /** The time from which the order can no longer be paid. */
  ends_at: number
}

/** A product that a user wants to buy, and the price that they have seen, in yuan. */
export type Wish = Pick<Order, 'uid' | 'product_id' | 'pay_type' | 'price'>

export interface Shop {
  /**
   * Returns the order for what the user wants to buy. Refuses if the user can't have the product, or not at this price.
   */
  terms(wish: Wish): Omit<Order, 'order_token' | 'status' | 'made_at' | 'ends_at'>
  /** Gives the user what they have paid for. Runs in the transaction that marks the order as paid. */
  deliver(order: Order): void
}

export type PaymentResult = 'pay' | 'fail' | 'expire'

/** Orders are valid for a few minutes. A paid or failed order is remembered, for clients that ask late. */
export class Orders {
  private readonly cloud: Cloud
  private readonly life: () => number
  private readonly shopOf: (order: Order) => Shop

  constructor(cloud: Cloud, shopOf: (order: Order) => Shop) {
    this.cloud = cloud
    this.shopOf = shopOf
    this.life = cloud.settings.define('order_life', 300_000)
    cloud.db.migrate('orders', [
      `CREATE TABLE orders (
        order_token TEXT PRIMARY KEY,
        uid TEXT NOT NULL,
        shop TEXT NOT NULL,
        product_id TEXT NOT NULL,
        product_name TEXT NOT NULL,
        pay_type TEXT NOT NULL,
        price REAL NOT NULL,
        coupon_id TEXT NOT NULL,
        status INTEGER NOT NULL DEFAULT 0,
        made_at INTEGER NOT NULL
      ) WITHOUT ROWID;
      CREATE INDEX orders_uid ON orders (uid, status);
      CREATE INDEX orders_status ON orders (status, made_at);`,
    ])
  }

  create(order: ReturnType<Shop['terms']>): Order {
    const { db } = this.cloud
    const now = this.cloud.now()
    // Orders are kept for twice the time in which they are valid. So a page that still shows an ended order can say
    // that it has ended.
    db.run('DELETE FROM orders WHERE status = 0 AND made_at < ?', now - 2 * this.life())
    const token = randomBytes(16).toString('hex')
    const { uid, shop, product_id, product_name, pay_type, price, coupon_id } = order
    db.run(
      'INSERT INTO orders VALUES (?, ?, ?, ?, ?, ?, ?, ?, 0, ?)',
      token,
      uid,
      shop,
      product_id,
      product_name,
      pay_type,
      price,
      coupon_id,
      now,
    )
    return this.find(token)!
  }

  /** Returns undefined if the order has expired or doesn't exist. */
  find(token: string): Order | undefined {
    const order = this.cloud.db.get<Order>('SELECT * FROM orders WHERE order_token = ?', token)
    if (!order) return undefined
    order.ends_at = order.made_at + this.life()
    return order.status === OrderStatus.waiting && order.ends_at <= this.cloud.now() ? undefined : order
  }

  /**
   * Ends an order. Returns false if the order is no longer waiting for a payment. After a payment, this also gives the
   * user what they have bought.
   */
  settle(token: string, result: PaymentResult): boolean {
    return this.cloud.db.transaction(() => {
      const order = this.find(token)
      if (order?.status !== OrderStatus.waiting) return false
      if (result === 'expire') this.cloud.db.run('DELETE FROM orders WHERE order_token = ?', token)
      else {
        this.end(order, result === 'pay' ? OrderStatus.paid : OrderStatus.failed)
        if (result === 'pay') {
          this.shopOf(order).deliver(order)
          this.endOutdated(order.uid)
        }
      }
      return true
    })
  }

  /**
   * A user may have several unpaid orders for the same coupon or subscription. After a payment, this method ends the
   * orders that the shop would now refuse.
   */
  private endOutdated(uid: string): void {
    for (const order of this.waiting()) {
      if (order.uid !== uid) continue
      try {
        this.shopOf(order).terms(order)
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        this.end(order, OrderStatus.outdated)
      }
    }
  }

  private end({ order_token }: Order, status: number): void {
    this.cloud.db.run('UPDATE orders SET status = ? WHERE order_token = ?', status, order_token)
  }

  waiting(): Order[] {
    return this.cloud.db.all(
      'SELECT * FROM orders WHERE status = 0 AND made_at > ? ORDER BY made_at DESC',
      this.cloud.now() - this.life(),
    )
  }

  hasPaid(uid: string): boolean {
    return this.cloud.db.get('SELECT 1 FROM orders WHERE uid = ? AND status = 1', uid) !== undefined
  }
}
