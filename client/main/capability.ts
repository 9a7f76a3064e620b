import type { BridgeHandlers, NamedWindows } from '#shared/bridge-methods.ts'

/** What one capability adds to the main process. Each is made once, when all parts of `Main` are there. */
export interface Capability {
  /** For the log. */
  readonly name: string
  /** Answers to pages. In a method (no arrow function) `this` tells which page asks. */
  readonly handlers?: Partial<BridgeHandlers>
  /** What "sys.openWindow" opens, by the name that pages use. */
  readonly windows?: { readonly [Name in keyof NamedWindows]?: (data: NamedWindows[Name]) => unknown }
  /** Before the first window opens, one capability after the other. */
  start?(): unknown
  /** Once the first window is there. */
  afterWindow?(): unknown
  /** What must be done before the process ends. All begin at once and share the time there is. */
  quit?(): unknown
}
