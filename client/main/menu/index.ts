import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { buildMenu, setUpMenu } from './menu-builder.ts'

/** Menus, and the debug mode, which adds the developer's tools to them. */
export const menu = (main: Main) => {
  const { stores, shell } = main
  return {
    name: 'menu',
    handlers: {
      'user.checkDebugMode': () => stores.checkUserDebugMode(),
      'user.setDebugMode'(on) {
        stores.setUserDebugMode(on)
        shell.network.followProxy(on)
        buildMenu(main)
      },
    },
    start() {
      setUpMenu(main)
      shell.network.followProxy(stores.checkUserDebugMode())
    },
  } satisfies Capability
}
