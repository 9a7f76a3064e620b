import { defineModel } from './model.ts'

interface RouteState {
  /** Of the hash router; missing until the first screen is shown. */
  readonly currLocationPath?: string
}

const initial: RouteState = {}

/** Where the user is, for code outside the router. */
export const routeModel = defineModel({
  state: initial,
  reducers: {
    setLocationPath: (state, currLocationPath: string) =>
      state.currLocationPath === currLocationPath ? state : { currLocationPath },
  },
})

declare module './model.ts' {
  interface Models {
    route: typeof routeModel
  }
}
