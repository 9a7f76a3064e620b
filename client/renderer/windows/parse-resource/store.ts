import { useStore } from 'zustand'
import { createStore } from '../../store/create-store.ts'
import type { StateOf, StoreOf } from '../../store/model.ts'
import { preferenceModel } from '../../store/preference-model.ts'
import { followedUser } from '../../store/user/followed-user.ts'
import { appModel } from './app-model.ts'
import { cloudModel } from './cloud-model.ts'
import { safeModel } from './safe-model.ts'

export interface ResourceModels {
  /** The window's own life: what it was opened for, and how far that is. */
  readonly app: typeof appModel
  /** What the resource holds, and the two ways to take it. */
  readonly cloud: typeof cloudModel
  /** The task of a web link on its way into the drive. */
  readonly safe: typeof safeModel
  readonly user: typeof followedUser
  readonly preference: typeof preferenceModel
}
export type ResourceStore = StoreOf<ResourceModels>

export const store: ResourceStore = createStore({
  app: appModel,
  cloud: cloudModel,
  safe: safeModel,
  user: followedUser,
  preference: preferenceModel,
})
export const { dispatch } = store

export function useSelector<Value>(select: (state: StateOf<ResourceModels>) => Value): Value {
  return useStore(store, select)
}
