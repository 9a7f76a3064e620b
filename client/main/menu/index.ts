import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { setUpMenu } from './menu-builder.ts'

export const menu = (main: Main) => ({ name: 'menu', start: () => setUpMenu(main) }) satisfies Capability
