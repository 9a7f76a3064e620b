import { PAGE_NAMES } from '#shared/navigation/page-names.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { defineModel } from './model.ts'
import type { Store } from './models.ts'

export interface RouteState {
  readonly routeName: string
  readonly sidebarMinify: boolean
  /** Of the hash router; missing until the first screen is shown. */
  readonly currLocationPath?: string
}

const initial: RouteState = { routeName: '', sidebarMinify: false }

/** Where the user is, for code outside the router. */
export const routeModel = defineModel({
  state: initial,
  reducers: {
    routeChange: (state, routeName: string) => ({ ...state, routeName }),
    sidebarChange: (state, sidebarMinify: boolean) => ({ ...state, sidebarMinify }),
    setLocationPath: (state, currLocationPath: string) => ({ ...state, currLocationPath }),
  },
  effects: ({ dispatch }: Store) => ({
    async to(name: string): Promise<void> {
      dispatch.route.routeChange(name)
    },
    async sidebar(minify: boolean): Promise<void> {
      dispatch.route.sidebarChange(minify)
    },
  }),
})
