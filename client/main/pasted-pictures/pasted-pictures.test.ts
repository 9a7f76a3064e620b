import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { Main } from '../main.ts'
import { pastedPictures } from './index.ts'

it('keeps all pictures that are pasted together', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'pasted-'))
  onTestFinished(() => rm(userData, { recursive: true }))
  const { handlers } = pastedPictures({ shell: { system: { path: () => userData } } } as unknown as Main)
  const keep = (content: string) =>
    handlers['biz.keepPicture'].call(
      { windowId: 1, viewId: 0, page: 'index.html' },
      {
        extension: 'png',
        bytes: new TextEncoder().encode(content),
      },
    )
  const kept = await Promise.all(['a', 'b', 'c'].map(keep))
  expect(await Promise.all(kept.map(({ path }) => readFile(path, 'utf8')))).toEqual(['a', 'b', 'c'])
})
