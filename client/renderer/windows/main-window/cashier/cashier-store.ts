import { useStore } from 'zustand'
import { createStore } from '../../../store/create-store.ts'
import type { StateOf, StoreOf } from '../../../store/model.ts'
import { appModel } from './app-model.ts'
import { productModel } from './product-model.ts'
import { userModel } from './user-model.ts'

interface CashierModels {
  readonly app: typeof appModel
  readonly product: typeof productModel
  readonly user: typeof userModel
}
/**
 * The store of the payment dialog. It is separate from the window's store, and outlives the panel, so that the next
 * opening shows products at once.
 */
export type CashierStore = StoreOf<CashierModels>
type CashierState = StateOf<CashierModels>

export const rootStoreInstance: CashierStore = createStore({
  app: appModel,
  product: productModel,
  user: userModel,
})

/**
 * Reads the store in a component. `select` must return a part of the state: a new object each time would make React
 * draw the component without end.
 */
export function useCashier<Value>(select: (state: CashierState) => Value): Value {
  return useStore(rootStoreInstance, select)
}
