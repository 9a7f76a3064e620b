import type { Logger } from '#shared/logger.ts'
import type { ManagedWindow } from './managed-window.ts'

/** The top-level windows by name, in the order of their creation. */
export class MainWindowsStoreHelper {
  private readonly map = new Map<string, ManagedWindow>()
  private readonly log: Logger

  constructor(log: Logger) {
    this.log = log
  }

  get windows(): ManagedWindow[] {
    return [...this.map.values()]
  }

  getWindowByName(name: string): ManagedWindow | null {
    const found = this.map.get(name)
    if (!found) return null
    if (!found.window.isDestroyed()) return found
    this.map.delete(name)
    return null
  }

  getFirstWin(): { win: ManagedWindow; name: string } | null {
    const [win] = this.map.values()
    if (win) return { win, name: win.name }
    this.log.warn('[App] 当前没有活动窗口')
    return null
  }

  /** A window of the same name goes. */
  async add(window: ManagedWindow): Promise<void> {
    await this.remove(window.name)
    this.map.set(window.name, window)
  }

  async remove(name: string): Promise<void> {
    const found = this.map.get(name)
    this.map.delete(name)
    await found?.window.destroy()
  }
}
