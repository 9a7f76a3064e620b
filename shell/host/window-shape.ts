import type { RoundedBox } from './types.ts'
import type { DesktopWindow } from './x11.ts'

/** What the browser draws around each page, in px. */
const EDGE = 4

interface ShapeParts {
  onDesktop(): Promise<DesktopWindow | null>
  /** The browser draws no edge around such a window. */
  isMaximized(): boolean
  log(level: 'warn', text: string): void
}

/** What is seen of a window that was opened as `shaped`: the boxes that its page names. Others are seen whole. */
export class WindowShape {
  /** Between its bounds as others know them and those of the browser's window. */
  readonly edge: number
  readonly #parts: ShapeParts
  #boxes: readonly RoundedBox[] = []
  #isSeen = true
  #isBlank = false
  #shaped: Promise<void> = Promise.resolve()

  constructor(isShaped: boolean, parts: ShapeParts) {
    this.edge = isShaped ? EDGE : 0
    this.#parts = parts
  }

  /** Of a page that names nothing yet, since its scripts still load, all is seen. */
  takeWhole({ width, height }: { width: number; height: number }): void {
    if (this.#boxes.length === 0) this.#boxes = [{ x: 0, y: 0, width, height }]
  }

  setBoxes(boxes: readonly RoundedBox[]): Promise<void> {
    this.#boxes = boxes
    return this.apply()
  }

  setSeen(isSeen: boolean): Promise<void> {
    this.#isSeen = isSeen
    return this.apply()
  }

  /** It has just appeared: until its page is drawn it would be a white box. */
  setBlank(isBlank: boolean): Promise<void> {
    this.#isBlank = isBlank
    return this.apply()
  }

  /** One after the other: the last one counts. */
  async apply(): Promise<void> {
    if (!this.edge) return
    const before = this.#shaped
    const change = async () => {
      await before
      const desktop = await this.#parts.onDesktop()
      const shown = this.#isSeen && !this.#isBlank ? this.#boxes : []
      const edge = this.#parts.isMaximized() ? 0 : this.edge
      await desktop?.shape(shown.map(box => ({ ...box, x: box.x + edge, y: box.y + edge })))
    }
    this.#shaped = change().catch(error =>
      this.#parts.log('warn', `A window lacks its shape: ${String(error)}`),
    )
    await this.#shaped
  }
}
