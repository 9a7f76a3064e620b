import { useStore } from 'zustand'
import { createStore } from '../../store/create-store.ts'
import type { StateOf, StoreOf } from '../../store/model.ts'
import { followedUser } from '../../store/user/followed-user.ts'
import { browserModel } from './browser-model.ts'
import { findsModel } from './finds/finds-model.ts'

interface BrowserModels {
  readonly browser: typeof browserModel
  readonly finds: typeof findsModel
  readonly user: typeof followedUser
}
export type BrowserStore = StoreOf<BrowserModels>
export type BrowserState = StateOf<BrowserModels>

export const store: BrowserStore = createStore({
  browser: browserModel,
  finds: findsModel,
  user: followedUser,
})
export const { dispatch } = store

export function useSelector<Value>(select: (state: BrowserState) => Value): Value {
  return useStore(store, select)
}
