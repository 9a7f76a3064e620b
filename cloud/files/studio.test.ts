import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { encodePicture } from './pictures-codec.ts'
import { Studio } from './studio.ts'

it('still makes pictures of good files after broken files have ended the thread', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'studio-'))
  const studio = new Studio()
  onTestFinished(async () => {
    await studio.close()
    await rm(folder, { recursive: true })
  })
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
