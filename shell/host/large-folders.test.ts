import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { FolderEntry } from '../files.ts'
import { decode, type Serialized } from '../wire.ts'
import { fileOperations } from './files.ts'
import { listForPage } from './large-folders.ts'

it('finds all entries of a large folder, and stops when the page no longer needs them', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'large-'))
  const names = Array.from({ length: 5000 }, (_, index) => `文件 ${index}`)
  for (let start = 0; start < names.length; start += 500) {
    await Promise.all(names.slice(start, start + 500).map(name => writeFile(join(folder, name), name)))
  }
  await symlink('nowhere', join(folder, 'broken link'))

  const found: FolderEntry[] = []
  const take = (batch: unknown) => void found.push(...decode((batch as Serialized).text as string))
  await listForPage(folder, take, new AbortController().signal)
  const byName = (a: FolderEntry, b: FolderEntry) => (a.name < b.name ? -1 : 1)
  expect(found.toSorted(byName)).toEqual((await fileOperations.list(folder)).toSorted(byName))

  const given = new AbortController()
  let batches = 0
  await listForPage(folder, () => ++batches && given.abort(), given.signal)
  expect(batches).toBeLessThan(4)
  await rm(folder, { recursive: true })
})
