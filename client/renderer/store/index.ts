import { useStore } from 'zustand'
import { createStore } from './create-store.ts'
import { models, type RootState, type Store } from './models.ts'

export type { Dispatch, RootState, Store } from './models.ts'

/** The one store of this page, there before its first component. */
export const store: Store = createStore(models)
export const { dispatch } = store

declare global {
  /** For code that can't import it without a circle. */
  var store: Store
}
globalThis.store = store

/** What a component reads. Let the selector pick what is there; one that builds a new list or record needs `useShallow`. */
export function useSelector<Value>(select: (state: RootState) => Value): Value {
  return useStore(store, select)
}
export { useShallow } from 'zustand/react/shallow'
