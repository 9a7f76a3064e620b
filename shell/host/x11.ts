import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { Bounds } from './types.ts'

const run = promisify(execFile)

/** What a window can be told by the window manager alone. */
export interface DesktopWindow {
  set(mark: 'above' | 'skip_taskbar', on: boolean): Promise<void>
  activate(): Promise<void>
  /** Also while it is minimised. */
  place(bounds: Bounds): Promise<void>
}

export interface Desktop {
  /** The window whose page takes the title that `mark` is called with; `mark(null)` gives it back. */
  find(mark: (title: string | null) => Promise<unknown>): Promise<DesktopWindow | null>
  /** Resolves with what gives the keyboard back to the window that has it now. */
  rememberFocus(): Promise<() => Promise<void>>
  /** All screens together, and the part of it that no task bar covers. */
  screen(): Promise<{ bounds: Bounds; workArea: Bounds } | null>
}

let lastMark = 0

/** null where "wmctrl" is missing or no window manager answers it. */
export async function openDesktop(): Promise<Desktop | null> {
  if (!process.env['DISPLAY']) return null
  try {
    await run('wmctrl', ['-m'])
  } catch {
    return null
  }
  return {
    async find(mark) {
      const title = `window-${process.pid}-${++lastMark}`
      await mark(title)
      try {
        for (let tries = 0; tries < 50; tries++) {
          const { stdout } = await run('wmctrl', ['-l'])
          const line = stdout.split('\n').find(one => one.includes(title))
          if (line) return desktopWindow(line.split(' ')[0]!)
          await new Promise(done => setTimeout(done, 20))
        }
        return null
      } finally {
        await mark(null)
      }
    },

    async rememberFocus() {
      const active = await run('xdotool', ['getactivewindow']).catch(() => null)
      return async () => {
        if (active) await run('wmctrl', ['-i', '-a', active.stdout.trim()]).catch(() => {})
      }
    },

    async screen() {
      const { stdout } = await run('wmctrl', ['-d'])
      const current = stdout.split('\n').find(line => /^\d+\s+\*/.test(line)) ?? ''
      const size = /DG: (\d+)x(\d+)/.exec(current)?.slice(1).map(Number)
      const area = /WA: (\d+),(\d+) (\d+)x(\d+)/.exec(current)?.slice(1).map(Number)
      if (!size) return null
      const bounds = { x: 0, y: 0, width: size[0]!, height: size[1]! }
      const workArea = area ? { x: area[0]!, y: area[1]!, width: area[2]!, height: area[3]! } : bounds
      return { bounds, workArea }
    },
  }
}

function desktopWindow(id: string): DesktopWindow {
  // The window may have closed meanwhile.
  const tell = async (args: string[]) => void (await run('wmctrl', ['-i', ...args]).catch(() => {}))
  return {
    set: (mark, on) => tell(['-r', id, '-b', `${on ? 'add' : 'remove'},${mark}`]),
    activate: () => tell(['-a', id]),
    async place({ x, y, width, height }) {
      const steps = ['windowsize', id, width, height, 'windowmove', id, x, y]
      await run('xdotool', steps.map(String)).catch(() => {})
    },
  }
}
