import { useMemo } from 'react'
import { useCashier } from './cashier-store.ts'
import { type CashierProduct, getProductData } from './products.ts'

/** Of the open tier. */
export function useProducts(): readonly CashierProduct[] {
  const productList = useCashier(state => state.product.productList)
  const activeTab = useCashier(state => state.app.activeTab)
  return useMemo(
    () => productList.filter(({ member_type }) => !activeTab || member_type === activeTab),
    [productList, activeTab],
  )
}

interface ChosenProduct {
  readonly product: CashierProduct
  /** Missing when it can't be paid here. */
  readonly payType?: string | undefined
}

/** What the user buys unless he chooses something else, as it is for the payment type he has chosen. */
export function useChosenProduct(): ChosenProduct | undefined {
  const products = useProducts()
  const selectItem = useCashier(state => state.product.selectItem)
  const channels = useCashier(state => state.product.channels)
  const product = products.find(item => item.product_id === selectItem?.product_id) ?? products[0]
  const payType = product && channels[product.product_id]
  return useMemo(
    () => (product ? { product: getProductData(product, payType), payType } : undefined),
    [product, payType],
  )
}
