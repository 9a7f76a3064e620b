import type { ShortcutOffer } from '#shared/tracking/index.ts'

/** What starts the client with everything it needs: the program, its main file, and the rest. */
export type StartCommand = readonly [program: string, mainFile: string, ...rest: string[]]

/** What the client offers to open. */
export interface OpenerEntry {
  /** Tells one entry of the client from another; for links that other programs hand over, their scheme. */
  readonly name: string
  readonly args?: readonly string[]
  /** What the desktop puts behind them: a link or a file. */
  readonly field?: '%u' | '%f'
  readonly types: readonly string[]
  readonly label?: string
}

/** A place for the client beside the drives. */
export interface MyComputer {
  addToMyComputer(): Promise<void>
  removeFromMyComputer(): Promise<void>
  isRegisteredToMyComputer(): Promise<boolean>
}

/**
 * The ties of a desktop to the client. Several clients may stand side by side, so one belongs to us only when it names our
 * main file and our data folder.
 */
export interface DesktopTies {
  /** Missing where the desktop has no such place. */
  readonly myComputer?: MyComputer
  /** Files and links of these types open with the client; `force` is the user's wish. */
  takeTypes(entry: OpenerEntry, force?: boolean): Promise<void>
  /** Whatever another program has written stays. */
  leaveTypes(name: string): Promise<void>
  /** What stands for the program that opens them; "" without one. */
  handlerOf(type: string): Promise<string>
  getOpenAtLogin(): Promise<boolean>
  /** Entries start other clients, or none any more: not the user has taken ours away. Missing where they share one. */
  hasLostOpenAtLogin?(): Promise<boolean>
  setOpenAtLogin(on: boolean): Promise<void>
  /** Nothing on the user's desktop starts the client. Without a desktop there is nothing to offer. */
  shouldSetShortcut(): Promise<boolean>
  /** What lies there instead. */
  describeShortcuts(): Promise<ShortcutOffer>
  setShortcut(): Promise<void>
}
