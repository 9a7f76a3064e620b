import { expect, it } from 'vitest'
import type { ProductCoupons, SoldProduct } from '../../../api/sold-products.ts'
import { getMemberFlags } from '../../../store/user/user-state.ts'
import { getMemberTips } from './member-tips.ts'

const month: SoldProduct = {
  product_id: 'month',
  product_name: '连续包月',
  member_type: 'SUPER_VIP',
  product_type: 'SUBSCRIBE',
  product_last: 30,
  pay_types: ['WEIXIN_SIGN', 'ALIPAY_SIGN'],
  price: 25,
}
const top: SoldProduct = { ...month, product_id: 'top', member_type: 'Z_VIP', price: 19.9 }
const year: SoldProduct = { ...month, product_id: 'year', product_last: 365, price: 1 }
const off = (first_discount_price: number, discount_flag = '') => ({
  has_discount: true,
  first_discount_price,
  discount_flag,
})
const coupon = (first_discount_price?: number): ProductCoupons => ({
  c: { meta_rule: first_discount_price === undefined ? {} : { first_discount_price } },
})
const former = { super_vip_exp_at: 1 }

it.each([
  { who: 'a new user', product: { ...month, ...off(15, 'first_buy') }, says: '首月低至15.00' },
  { who: 'a new user without any offer', product: month, says: '首月低至25.00' },
  {
    who: 'a new user with an offer for one payment app',
    product: { ...month, extra: { weixin_sign: off(0.01, 'first_buy') } },
    says: '首月低至0.01',
  },
  { who: 'a former member', member: former, product: month, says: '续费低至25.00' },
  {
    who: 'a former member with an offer for new users',
    member: former,
    product: { ...month, ...off(19.9, 'first_buy') },
    says: '立减5.10',
  },
  {
    who: 'a new user with a coupon',
    product: { ...month, ...off(15), coupons: { usable_list: ['c'] } },
    coupons: coupon(12.5),
    says: '首月低至12.50',
  },
  {
    who: 'a new user whose coupon has no price',
    product: { ...month, ...off(15), coupons: { usable_list: ['c'] } },
    coupons: coupon(),
    says: '首月低至15.00',
  },
  {
    who: 'a super member',
    member: { member_type: 'SUPER_VIP' },
    product: { ...top, ...off(9.8) },
    says: '立减10.10',
  },
  { who: 'a super member who saves nothing', member: { member_type: 'SUPER_VIP' }, product: top, says: '' },
  { who: 'a top member', member: { member_type: 'Z_VIP' }, product: { ...top, ...off(9.8) }, says: '' },
  { who: 'a user who is offered no monthly plan', product: year, says: '' },
])('shows "$says" to $who', ({ member = {}, product, coupons = {}, says }) => {
  const userProducts = { products: { pc_main: [year, product] }, coupons }
  const user = { userInfo: getMemberFlags(member), memberInfo: member, userProducts }
  expect(getMemberTips(user, 'pc_main').getTipsText).toBe(says)
})
