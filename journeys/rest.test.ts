import { afterAll, beforeAll, it } from 'vitest'
import { goTo, type SignedInClient, startSignedIn } from './support/main-window.ts'
import { until } from './support/until.ts'

const LISTS = ['all', 'recent', 'video', 'img', 'doc', 'music', 'bt', 'save', 'myshare', 'recycle']
const TRANSFERS = ['upload', 'download', 'cloud', 'file_transfer']
const SCREENS = [
  ...LISTS.map(name => `/list/${name}`),
  ...TRANSFERS.map(name => `/transport/${name}`),
  '/backup',
]

let running: SignedInClient
beforeAll(async () => {
  running = await startSignedIn()
  await running.main.waitForSelector('.running-arrows')
  await running.main.evaluate(() => {
    const { setTimeout } = globalThis
    // The window stops its animations after half a minute without input. Here it does so after a moment.
    const quick = (work: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) =>
      setTimeout(work, ms === 30_000 ? 100 : ms, ...args)
    Object.assign(globalThis, { setTimeout: quick })
  })
  await running.main.mouse.move(600, 30)
})
afterAll(() => running?.[Symbol.asyncDispose]())

// An animation makes the window draw sixty times a second, even where nobody can see it. That costs processor time, so
// no animation may go on for ever.
it.each(SCREENS)('%s stops all animations while the user does nothing', async hash => {
  const { main } = running
  await goTo(main, hash)
  await until('the end of all animations', () =>
    main.evaluate(async hash => {
      // The animations of a new screen may start a moment after it has opened. So this waits before it looks for them.
      await new Promise(done => setTimeout(done, 500))
      const isEndless = ({ playState, effect }: Animation) =>
        playState === 'running' && effect?.getTiming().iterations === Number.POSITIVE_INFINITY
      return (
        location.hash.startsWith(`#${hash}`) &&
        document.querySelector('.section-main') !== null &&
        !document.querySelector('.running-arrows') &&
        !document.getAnimations().some(isEndless)
      )
    }, hash),
  )
})
