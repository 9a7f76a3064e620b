import type { Bridge } from './bridge.ts'
import { Events } from './emitter.ts'
import type { Bounds, ShellView, ViewOptions } from './types.ts'

/**
 * One of our own pages, shown in a frame on top of a window's page. When the window's page closes, this frame closes
 * too.
 */
export class PageView extends Events<{ closed: []; blur: [] }> implements ShellView {
  readonly id: number
  readonly windowId: number
  private readonly bridge: Bridge
  private area: Bounds
  private open = true

  constructor(id: number, windowId: number, bridge: Bridge, bounds: Bounds) {
    super()
    this.id = id
    this.windowId = windowId
    this.bridge = bridge
    this.area = { ...bounds }
  }

  async load(address: string, options: ViewOptions): Promise<void> {
    const { session } = this.bridge
    const { result } = await session.send('Runtime.evaluate', {
      expression: `(${createFrame})(${this.id}, ${JSON.stringify(cssColor(options.backgroundColor))})`,
    })
    const { objectId } = result
    const { node } = await session.send('DOM.describeNode', { objectId })
    // Gives up the reference to the frame. Otherwise the browser would keep the frame in memory long after the view has
    // closed.
    session.post('Runtime.releaseObject', { objectId })
    this.bridge.addView(node.frameId, this.id, address)
    await this.bridge.refresh()
    await this.place()
    await this.run(`frame.src = ${JSON.stringify(`/${address}`)}`)
  }

  bounds(): Bounds {
    return { ...this.area }
  }

  async setBounds(bounds: Partial<Bounds>): Promise<void> {
    for (const side of ['x', 'y', 'width', 'height'] as const) {
      const value = bounds[side]
      if (Number.isFinite(value)) this.area[side] = value!
    }
    if (this.open) await this.place()
  }

  send(channel: string, payload?: unknown): void {
    if (this.open) this.bridge.send(this.id, channel, payload)
  }

  async close(): Promise<void> {
    if (this.open) await this.run('frame.remove()')
    this.gone()
  }

  gone(): void {
    if (!this.open) return
    this.open = false
    this.emit('closed')
  }

  /** A view gets the keyboard when it becomes visible, and loses it when it is hidden. */
  private place(): Promise<void> {
    const { x, y, width, height } = this.area
    const isShown = width > 0 && height > 0
    return this.run(`
      const hidden = frame.offsetWidth === 0 || frame.offsetHeight === 0
      Object.assign(frame.style, { left: '${x}px', top: '${y}px', width: '${width}px', height: '${height}px' })
      // An inert view can't get the focus. Otherwise the Tab key would move into the hidden view.
      frame.inert = ${!isShown}
      if (${!isShown}) frame.blur()
      else if (hidden) frame.focus()`)
  }

  private async run(statements: string): Promise<void> {
    await this.bridge.run(`(() => {
      const frame = document.querySelector('iframe[data-shell-view="${this.id}"]')
      if (frame) { ${statements} }
    })()`)
  }
}

// This function is written as text, since it runs in the page.
const createFrame = `(id, background) => {
  const frame = document.createElement('iframe')
  frame.dataset.shellView = id
  Object.assign(frame.style, { position: 'fixed', border: 0, zIndex: 2147483647, background, colorScheme: 'normal' })
  // Otherwise Ctrl+A in the page under this frame would also mark the frame as selected.
  frame.style.userSelect = 'none'
  // A click on the view must not move the window, even where the page below has its title area.
  frame.style.setProperty('app-region', 'no-drag')
  document.documentElement.append(frame)
  return frame
}`

/** Converts a colour of a window, "#AARRGGBB", into the form of style sheets, "#RRGGBBAA". */
export function cssColor(color = 'transparent'): string {
  return /^#[\da-f]{8}$/i.test(color) ? `#${color.slice(3)}${color.slice(1, 3)}` : color
}
