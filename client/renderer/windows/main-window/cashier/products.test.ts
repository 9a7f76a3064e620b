import { expect, it } from 'vitest'
import { soundCoupons, soundProducts } from '../../../api/sold-products.ts'
import {
  type CashierProduct,
  formatPrice,
  getCouponEndTime,
  getFormatCountDown,
  getPriceInfo,
  getProductData,
  getUserSubscribeStr,
  type Memberships,
  safeMinus,
} from './products.ts'

const month: CashierProduct = {
  product_id: 'month',
  product_name: '连续包月',
  member_type: 'SUPER_VIP',
  product_type: 'SUBSCRIBE',
  product_last: 30,
  pay_types: ['ALIPAY_SIGN', 'WEIXIN_PURE_SIGN', 'ALIPAY_HB'],
  price: 25,
  has_discount: true,
  first_discount_price: 19.9,
  extra: { weixin_extra: { has_discount: true, first_discount_price: 18, discount_id: 'messenger' } },
}
const fast: CashierProduct = {
  ...month,
  member_type: 'FAST_SVIP',
  price: 1590,
  original_price: 1990,
  discount_info: [{ discount_pay_channels: ['WEIXIN_SIGN'], discount_price: 990 }],
}
const used = { ...month, coupons: { usable_list: ['c', 'd'] } }
const coupons = { c: { meta_rule: { first_discount_price: 0.01 } }, d: { meta_rule: {} } }

it.each([
  ['an offer for one payment app', month, 'WEIXIN_PURE_SIGN', {}, 25, 18],
  ['a general offer, paid in instalments', month, 'ALIPAY_HB', {}, 25, 19.9],
  ['a coupon', used, 'ALIPAY_SIGN', coupons, 25, 0.01],
  ['a coupon that has no price', used, 'ALIPAY_SIGN', { c: coupons.d }, 25, 19.9],
  ['a coupon that no longer exists', used, 'ALIPAY_SIGN', {}, 25, 19.9],
  ['a discount on fast transfers for one payment app', fast, 'WEIXIN', {}, 19.9, 9.9],
  ['fast transfers paid with the other app', fast, 'ALIPAY', {}, 19.9, 15.9],
])('finds the price of a product with %s', (_, product, payType, known, price, realPrice) => {
  expect(getPriceInfo(getProductData(product, payType), payType, known)).toEqual({ price, realPrice })
})

it.each([
  [1_800_000_000_000, 1_800_000_000_000],
  ['1800000000000', 1_800_000_000_000],
  [0, undefined],
  [undefined, undefined],
])('reads the end time %o of a coupon as %o', (expired_at, end) => {
  expect(getCouponEndTime(used, soundCoupons({ c: { expired_at } }))).toBe(end)
})

const holds = (status: string, tier = 'SUPER_VIP'): Memberships => ({
  memberInfo: { member_status: { [tier]: status } },
})
const quarter = { ...month, product_last: 90 }
const fastHolder = (subscribe_level: string): Memberships => ({
  fastMemberInfo: { member_detail: { FAST_SVIP: { subscribe_status: 'SIGNED', subscribe_level } } },
})

it.each([
  ['the same subscription again', month, holds('MONTH_SUBSCRIBE'), '您已是尊贵的网盘包月超级会员'],
  ['a longer subscription', quarter, holds('MONTH_SUBSCRIBE'), ''],
  ['a shorter subscription', month, holds('YEAR_SUBSCRIBE'), '您已是尊贵的网盘包年超级会员'],
  ['a higher tier', { ...month, member_type: 'Z_VIP' }, holds('YEAR_SUBSCRIBE'), ''],
  ['a lower tier', quarter, holds('MONTH_SUBSCRIBE', 'Z_VIP'), '您已是尊贵的网盘包月至臻会员'],
  ['a single month', { ...month, product_type: 'SINGLE' }, holds('YEAR_SUBSCRIBE'), ''],
  [
    'a subscription while the membership is frozen',
    quarter,
    holds('MONTH_SUBSCRIBE_FREEZE'),
    '您的超级会员已冻结，请在 Vemlo网盘手机版中解除后再购买',
  ],
  ['a first subscription', month, {}, ''],
  [
    'fast transfers again',
    { ...fast, subscribe_level: 'MONTH' },
    fastHolder('SESSION'),
    '您已是尊贵的快传包季会员',
  ],
  ['fast transfers for longer', { ...fast, subscribe_level: 'YEAR' }, fastHolder('SESSION'), ''],
])('shows the right message, if any, to a user who chooses %s', (_, product, memberships, text) => {
  expect(getUserSubscribeStr(product, memberships)).toBe(text)
})

it('formats prices and countdowns as people write them', () => {
  expect([safeMinus(0.7, 0.4), safeMinus(1.25, 0), safeMinus(1.05, 0), safeMinus(25, 19.9)]).toEqual([
    0.3, 1.2, 1, 5.1,
  ])
  expect([19.9, 0.01, 100 * 1.1, 15].map(formatPrice)).toEqual(['19.9', '0.01', '110', '15'])
  expect(getFormatCountDown(90_061_500, 1)).toBe('1天01:01:01.5')
  expect(getFormatCountDown(1050, 1)).toBe('00:00:01.0')
  expect(getFormatCountDown(59_000)).toBe('00:00:59')
  expect(getFormatCountDown(100 * 86_400_000)).toBe('100天00:00:00')
})

it('offers only products with a valid price and a payment method', () => {
  const { pay_types: _, ...unpayable } = month
  const given = [
    null,
    { ...month, pay_types: 'ALIPAY', product_desc: {} },
    unpayable,
    { ...month, price: '?' },
  ]
  const { product_desc: _desc, ...sold } = { ...month, pay_types: ['ALIPAY'] }
  expect(soundProducts(given)).toEqual([sold])
})
