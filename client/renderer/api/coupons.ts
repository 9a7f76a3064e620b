import { getScene } from '../foundation/app-channel.ts'
import { ApiBase } from './api-base.ts'

const api = new ApiBase()
const path = (name: string) =>
  `/1/clouddrive/activ/manage/coupon/${name}?entry=${encodeURIComponent(getScene())}`

interface OfferedCoupon {
  readonly product_id: string
  readonly discount_id: string
  readonly discount_version: string
}

export async function getAvailableCoupons(): Promise<{ readonly available_list?: readonly OfferedCoupon[] }> {
  return (await api.post(path('available'))).data
}

/** Accepts a coupon for the user. `act_info` is the coupon as the service has offered it. */
export async function deliverCoupon(
  coupon: OfferedCoupon & { readonly act_info: OfferedCoupon },
): Promise<void> {
  await api.post(path('deliver'), coupon, { retry: 1 })
}
