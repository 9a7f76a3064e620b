import { createStore as createZustandStore } from 'zustand/vanilla'
import type { ModelTable, StateOf, StoreOf } from './model.ts'

export function createStore<Models extends ModelTable>(models: Models): StoreOf<Models> {
  const { getState, getInitialState, setState, subscribe } = createZustandStore(
    () => initialOf(models) as StateOf<Models>,
  )
  const dispatch: Record<string, Record<string, (payload?: any) => unknown>> = {}
  const store = { getState, getInitialState, subscribe, dispatch, join } as StoreOf<Models>

  function add(added: ModelTable): void {
    for (const [name, model] of Object.entries(added)) {
      const group: (typeof dispatch)[string] = {}
      dispatch[name] = group
      for (const [action, reduce] of Object.entries(model.reducers as Record<string, any>)) {
        group[action] = payload => {
          const before = getState() as Record<string, any>
          const state = reduce(before[name], payload)
          if (state !== before[name]) setState({ ...before, [name]: state } as StateOf<Models>, true)
        }
      }
    }
    // Create all reducers before the effects. An effect may use the reducers of other models as soon as it is created.
    for (const [name, model] of Object.entries(added))
      Object.assign(dispatch[name]!, model.effects(store as never))
  }

  function join(added: ModelTable): void {
    setState({ ...getState(), ...initialOf(added) }, true)
    add(added)
  }

  add(models)
  return store
}

const initialOf = (models: ModelTable) =>
  Object.fromEntries(Object.entries(models).map(([name, model]) => [name, model.state]))
