import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Readable } from 'node:stream'
import type { TestContext } from 'vitest'
import { until } from './until.ts'

const PROGRAMS = ['Xvfb', 'openbox', 'wmctrl', 'xdotool']

/** A screen of its own with a window manager, in `DISPLAY` until it ends. Where none can be had, the test is skipped. */
export async function startDisplay(
  { skip }: Pick<TestContext, 'skip'>,
  width: number,
  height: number,
): Promise<AsyncDisposable> {
  const folders = (process.env['PATH'] ?? '').split(delimiter)
  const missing = PROGRAMS.filter(program => !folders.some(folder => existsSync(join(folder, program))))
  skip(missing.length > 0, `lacks ${missing.join(', ')}`)
  const screen = ['-screen', '0', `${width}x${height}x24`]
  const server = spawn('Xvfb', ['-displayfd', '3', ...screen], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(server.stdio[3] as Readable, 'data')
  const before = process.env['DISPLAY']
  process.env['DISPLAY'] = `:${String(number).trim()}`
  const manager = spawn('openbox', { stdio: 'ignore' })
  await until('the window manager', () => desktop('wmctrl', '-m').includes('Openbox'))
  return {
    async [Symbol.asyncDispose]() {
      if (before === undefined) delete process.env['DISPLAY']
      else process.env['DISPLAY'] = before
      for (const program of [manager, server]) {
        const ended = once(program, 'exit')
        program.kill()
        await ended
      }
    },
  }
}

/** Runs a program there and answers what it says. */
export function desktop(program: 'wmctrl' | 'xdotool', ...args: (string | number)[]): string {
  return execFileSync(program, args.map(String), { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
}
