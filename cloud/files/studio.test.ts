import { spawnSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { expect, it, onTestFinished, vi } from 'vitest'
import { encodePicture } from './pictures-codec.ts'
import { Studio } from './studio.ts'

async function openStudio() {
  const folder = await mkdtemp(join(tmpdir(), 'studio-'))
  const studio = new Studio()
  onTestFinished(async () => {
    await studio.close()
    await rm(folder, { recursive: true })
  })
  return { folder, studio }
}

it('still shrinks the other pictures after a damaged file has ended the thread', async () => {
  const { folder, studio } = await openStudio()
  const whole = join(folder, 'whole.jpg')
  const empty = join(folder, 'empty.jpg')
  await writeFile(empty, '')
  await writeFile(
    whole,
    await encodePicture({ data: new Uint8ClampedArray(8 * 8 * 4), width: 8, height: 8 }, 80),
  )

  const sources = [empty, empty, whole, whole, empty, whole, whole]
  const made = await Promise.allSettled(
    sources.map((source, at) => {
      const targets = [{ side: 4, file: join(folder, `${at}-small.jpg`) }]
      return studio.do({ kind: 'shrink', recipe: '', source, isVideo: false, targets })
    }),
  )
  expect(made.map(({ status }) => status === 'fulfilled')).toEqual(sources.map(source => source === whole))
})

it('a new thread shrinks the next photo after a damaged one, since the codec of the old thread might hang', async () => {
  const { folder, studio } = await openStudio()
  const order = vi.spyOn(Worker.prototype, 'postMessage')
  onTestFinished(() => order.mockRestore())
  const photo = await encodePicture({ data: new Uint8ClampedArray(8 * 8 * 4), width: 8, height: 8 }, 80)
  const source = join(folder, 'photo.jpg')
  const targets = [{ side: 4, file: join(folder, 'small.jpg') }]
  const shrink = () => studio.do({ kind: 'shrink', recipe: '', source, isVideo: false, targets })
  await writeFile(source, photo.subarray(0, 200))
  await expect(shrink()).rejects.toThrow()
  await writeFile(source, photo)
  await shrink()
  const [damaged, whole] = order.mock.contexts
  expect(whole).not.toBe(damaged)
})

it('ends idle threads, which frees their memory, and starts new ones later', async () => {
  const { folder, studio } = await openStudio()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const end = vi.spyOn(Worker.prototype, 'terminate')
  onTestFinished(() => {
    vi.useRealTimers()
    end.mockRestore()
  })
  const make = () => studio.do({ kind: 'make', recipe: 'song:1', size: 1000, file: join(folder, 'song') })
  await make()
  vi.advanceTimersByTime(9000)
  await make()
  vi.advanceTimersByTime(9000)
  expect(end).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(end).toHaveBeenCalledOnce()
  await make()
})

it('makes no picture of a film that would fill the memory', async ({ skip }) => {
  skip(spawnSync('ffmpeg', ['-version']).status !== 0, 'lacks ffmpeg')
  const { folder, studio } = await openStudio()
  const makesPicture = async (height: number) => {
    const source = join(folder, `${height}.mkv`)
    const colour = `color=red:size=16x${height}:rate=25:duration=1`
    spawnSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', colour, '-c:v', 'ffv1', source])
    const targets = [{ side: 4, file: join(folder, 'small.jpg') }]
    const made = studio.do({ kind: 'shrink', recipe: '', source, isVideo: true, targets })
    return made.then(
      () => true,
      () => false,
    )
  }
  expect([await makesPicture(300), await makesPicture(600_000)]).toEqual([true, false])
})
