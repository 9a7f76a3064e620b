import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import { activities } from './activities/index.ts'
import { backup } from './backup/index.ts'
import { pages } from './bridge/index.ts'
import type { Capability } from './capability.ts'
import { clipboard } from './clipboard/index.ts'
import { databases } from './database/index.ts'
import { desktop } from './desktop/index.ts'
import { explorer } from './explorer/index.ts'
import { floating } from './floating/index.ts'
import { helperServer } from './helper-server/index.ts'
import { linkSaving } from './link-saving/index.ts'
import { links } from './links/index.ts'
import { loadMonitor } from './load-monitor/index.ts'
import type { Main } from './main.ts'
import { menu } from './menu/index.ts'
import { monitoring } from './monitoring/index.ts'
import { overlays } from './overlays/index.ts'
import { pastedPictures } from './pasted-pictures/index.ts'
import { player } from './player/index.ts'
import { preference } from './preference/index.ts'
import { push } from './push/index.ts'
import { rangeDownloads } from './range-downloads/index.ts'
import { sharing } from './sharing/index.ts'
import { transfers } from './transfers/index.ts'
import { updates } from './updates/index.ts'

/** The features of the client. When the client starts, it sets them up in this order. */
const all = {
  monitoring,
  pages,
  databases,
  links,
  desktop,
  push,
  transfers,
  backup,
  sharing,
  pastedPictures,
  linkSaving,
  explorer,
  menu,
  player,
  preference,
  floating,
  activities,
  clipboard,
  loadMonitor,
  helperServer,
  overlays,
  updates,
  rangeDownloads,
}

type Made = ReturnType<(typeof all)[keyof typeof all]>
type HandlersOf<Of> = Of extends { readonly handlers: infer Handlers } ? keyof Handlers : never
type WindowsOf<Of> = Of extends { readonly windows: infer Windows } ? keyof Windows : never

interface Served extends Pick<BridgeHandlers, Exclude<HandlersOf<Made>, 'sys.openWindow'>> {
  readonly 'sys.openWindow': (request: { readonly name: WindowsOf<Made> }) => void
}

export const createCapabilities = (main: Main): readonly Capability[] =>
  Object.values(all).map(create => create(main))

/** This only compiles if the capabilities serve every method of the bridge and can open every window. */
export function handlersOf(capabilities: readonly Capability[]): BridgeHandlers {
  const table: Partial<BridgeHandlers> = {}
  for (const { name, handlers = {} } of capabilities) {
    const taken = Object.keys(handlers).find(method => Object.hasOwn(table, method))
    if (taken) throw new Error(`"${taken}" has two handlers, the second one in "${name}"`)
    Object.assign(table, handlers)
  }
  return table as Served
}
