import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import type { Browser } from './browser.ts'
import { BrowserKeeper } from './browser-keeper.ts'

const FAILED = Object.assign(new Error('killed'), { code: 'BROWSER_FAILED' })
const NO_ROOM = Object.assign(new Error('no room'), { code: 'DISK_FULL' })

/**
 * Starts browsers one after another. `course` says for each start whether it fails. The first browser ends right after
 * its start, so that the keeper must replace it.
 */
async function follow(...course: readonly (Error | 'runs')[]) {
  let starts = 0
  const events: string[] = []
  const start = async () => {
    const outcome = course[starts++] ?? FAILED
    if (outcome instanceof Error) throw outcome
    const exited = starts === 1 ? Promise.resolve('') : new Promise(() => {})
    return { program: { exited, end: () => ({}) } } as unknown as Browser
  }
  const over = Promise.withResolvers<void>()
  new BrowserKeeper(start, {
    ended: () => void events.push('ended'),
    async restarted() {
      events.push('restarted')
      over.resolve()
    },
    gaveUp(reason) {
      events.push(`gave up: ${(reason as Error).message}`)
      over.resolve()
    },
  })
  await Promise.race([over.promise, wait(10_000)])
  return { events, starts }
}

it.each([
  { why: 'one restart fails', course: ['runs', FAILED, 'runs'], starts: 3, events: ['ended', 'restarted'] },
  { why: 'every restart fails', course: ['runs'], starts: 6, events: ['ended', 'gave up: killed'] },
  { why: 'the disk is full', course: ['runs', NO_ROOM], starts: 2, events: ['ended', 'gave up: no room'] },
] as const)('reports whether the browser runs again when $why', async ({ course, starts, events }) => {
  const seen = await follow(...course)
  expect([seen.events, seen.starts]).toEqual([events, starts])
})
