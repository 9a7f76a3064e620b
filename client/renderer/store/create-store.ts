import { createStore as createZustandStore } from 'zustand/vanilla'
import type { ModelTable, StateOf, StoreOf } from './model.ts'

export function createStore<Models extends ModelTable>(models: Models): StoreOf<Models> {
  const initial = Object.fromEntries(Object.entries(models).map(([name, model]) => [name, model.state]))
  const { getState, getInitialState, setState, subscribe } = createZustandStore(
    () => initial as StateOf<Models>,
  )
  const dispatch: Record<string, Record<string, (payload?: any) => unknown>> = {}
  const store = { getState, getInitialState, subscribe, dispatch } as StoreOf<Models>

  for (const [name, model] of Object.entries(models)) {
    const group: (typeof dispatch)[string] = {}
    dispatch[name] = group
    for (const [action, reduce] of Object.entries(model.reducers as Record<string, any>)) {
      group[action] = payload => {
        const before = getState()
        const state = reduce(before[name], payload)
        if (state !== before[name]) setState({ ...before, [name]: state }, true)
      }
    }
  }
  // After all reducers: an effect may be made with those of other models at hand.
  for (const [name, model] of Object.entries(models))
    Object.assign(dispatch[name]!, model.effects(store as never))
  return store
}
