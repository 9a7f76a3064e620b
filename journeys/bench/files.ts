import { execFile } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { fileOperations } from '../../shell/host/files.ts'
import { ms } from '../support/figures.ts'

const FILES = 100_000
const ROUNDS = 5
const run = promisify(execFile)

/** Measures how soon a page gets all entries of a large folder with their states, compared with `find -ls`. */
export async function bench(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-files-'))
  try {
    for (let from = 0; from < FILES; from += 1000) {
      const names = Array.from({ length: 1000 }, (_, i) => join(folder, `照片 ${from + i}.jpg`))
      await Promise.all(names.map(name => writeFile(name, '')))
    }
    const best = { find: Infinity, ours: Infinity, first: Infinity }
    let busy = 0
    const delay = monitorEventLoopDelay({ resolution: 1 })
    for (let round = 0; round < ROUNDS; round++) {
      const findFrom = performance.now()
      const { stdout } = await run('find', [folder, '-mindepth', '1', '-ls'], { maxBuffer: 1 << 30 })
      best.find = Math.min(best.find, performance.now() - findFrom)
      expectAll(stdout.split('\n').length - 1)

      delay.enable()
      await sleep(10)
      delay.reset()
      const from = performance.now()
      let first = 0
      const entries = await fileOperations.list(folder, () => {
        first ||= performance.now() - from
      })
      best.ours = Math.min(best.ours, performance.now() - from)
      best.first = Math.min(best.first, first)
      await sleep(10)
      delay.disable()
      busy = Math.max(busy, delay.max / 1e6)
      expectAll(entries.length)
    }
    console.log(
      `list ${FILES} files, best of ${ROUNDS} rounds: find -ls ${ms(best.find)}, ours ${ms(best.ours)}`,
    )
    console.log(`ratio ${(best.ours / best.find).toFixed(2)} (goal: 3); first rows after ${ms(best.first)}`)
    console.log(`the calling thread was never busy for more than ${ms(busy)}`)
  } finally {
    await rm(folder, { recursive: true })
  }
}

function expectAll(found: number): void {
  if (found !== FILES) throw new Error(`${found} entries were listed instead of ${FILES}`)
}
