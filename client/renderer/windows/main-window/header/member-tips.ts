import { getProductDiscount, priceAfterDiscount } from '../../../api/sold-products.ts'
import { getScene } from '../../../foundation/app-channel.ts'
import { useSelector } from '../../../store/index.ts'
import type { UserState } from '../../../store/user/user-model.ts'

type Buyer = Pick<UserState, 'userInfo' | 'memberInfo' | 'userProducts'>

interface MemberTips {
  readonly currentVip?: 'Z_VIP' | 'SUPER_VIP' | undefined
  readonly getTipsText: string
}

/**
 * The text beside the button in the header. It says what a month of the next tier costs this user. Empty if there is no
 * offer.
 */
export function getMemberTips({ userInfo, memberInfo, userProducts }: Buyer, scene: string): MemberTips {
  const currentVip =
    userInfo.isZVip || userInfo.isFastVip ? 'Z_VIP' : userInfo.isSVip ? 'SUPER_VIP' : undefined
  const wanted = currentVip ? 'Z_VIP' : 'SUPER_VIP'
  const product = userProducts?.products?.[scene]?.find(
    ({ product_last, product_type, member_type }) =>
      product_last === 30 && product_type === 'SUBSCRIBE' && member_type === wanted,
  )
  if (!product || currentVip === 'Z_VIP') return { currentVip, getTipsText: '' }

  const price = priceAfterDiscount(product, userProducts?.coupons)
  const flag = product.discount_flag || getProductDiscount(product).discount_flag
  const wasMember = Boolean(memberInfo?.super_vip_exp_at || memberInfo?.z_vip_exp_at)
  if (!currentVip && !wasMember && (!flag || flag === 'first_buy')) {
    return { currentVip, getTipsText: `首月低至${price.toFixed(2)}` }
  }
  if (!currentVip && wasMember && (!flag || flag === 'second_buy')) {
    return { currentVip, getTipsText: `续费低至${price.toFixed(2)}` }
  }
  const saving = (product.price - price).toFixed(2)
  return { currentVip, getTipsText: Number(saving) > 0 ? `立减${saving}` : '' }
}

export function useMemberTips(): MemberTips {
  const userInfo = useSelector(state => state.user.userInfo)
  const memberInfo = useSelector(state => state.user.memberInfo)
  const userProducts = useSelector(state => state.user.userProducts)
  return getMemberTips({ userInfo, memberInfo, userProducts }, getScene())
}
