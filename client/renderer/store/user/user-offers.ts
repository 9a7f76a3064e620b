import { devLogger } from '#shared/logger.ts'
import { ACCESS_COUPONS } from '#shared/resources/groups.ts'
import { getResourceConfig } from '#shared/resources/resource-config.ts'
import { sleep } from '#shared/sleep.ts'
import { deliverCoupon, getAvailableCoupons } from '../../api/coupons.ts'
import { getSoldProducts } from '../../api/sold-products.ts'
import type { UserModelContext, UserState } from './user-state.ts'

interface CouponRequest {
  readonly abTestRes?: Partial<Pick<UserState, 'abResUserMapData'>> | undefined
  /** Whether to repeat the request once if it fails; true by default. */
  readonly flag?: boolean
}

type UserOffers = {
  /** Loads the products whose prices the header of the main window shows. */
  fetchUserProducts(): Promise<void>
  /** Accepts the coupons that the service offers. Only then are they valid. */
  fetchAvailableCoupon(request?: CouponRequest): Promise<void>
}

const logger = devLogger('user-model')

/** The prices of memberships for the user, and the coupons for them. */
export function createUserOffers(context: UserModelContext): UserOffers {
  const { store } = context
  const { user } = store.dispatch
  return {
    async fetchUserProducts() {
      const started = context.session
      try {
        const userProducts = await getSoldProducts()
        if (context.session === started) user.SET_STATE({ userProducts })
      } catch (error) {
        logger.error('fetchUserProducts', error)
      }
    },

    async fetchAvailableCoupon({ abTestRes, flag = true } = {}) {
      const started = context.session
      const map = abTestRes?.abResUserMapData ?? store.getState().user.abResUserMapData
      if (getResourceConfig(ACCESS_COUPONS, map)?.[0]?.open !== '1') return
      try {
        const { available_list = [] } = await getAvailableCoupons()
        if (available_list.length === 0 || context.session !== started) return
        const deliveries = available_list.map(coupon => {
          const { product_id, discount_id, discount_version } = coupon
          return deliverCoupon({ product_id, discount_id, discount_version, act_info: coupon })
        })
        for (const { status, reason } of (await Promise.allSettled(deliveries)) as PromiseRejectedResult[]) {
          if (status === 'rejected') logger.error('deliverCoupon', reason)
        }
      } catch (error) {
        logger.error('fetchAvailableCoupon', error)
        if (flag && context.session === started) await user.fetchAvailableCoupon({ flag: false })
        return
      }
      await sleep(500)
      if (context.session === started) await user.fetchUserProducts()
    },
  }
}
