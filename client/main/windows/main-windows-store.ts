import type { ManagedWindow } from './managed-window.ts'

/** The top-level windows by name, in the order of their creation. */
export class MainWindowsStoreHelper {
  private readonly map = new Map<string, ManagedWindow>()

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

  /** Adds a window. An earlier window of the same name is closed first. */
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
