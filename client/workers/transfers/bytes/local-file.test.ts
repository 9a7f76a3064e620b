import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { LEADS_OUT } from '../../leads-out.ts'
import { openByteThreads } from './index.ts'

it('uploads no private file if a link replaces a listed file or the whole folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'exchanged-'))
  const threads = openByteThreads({ network: { network: {}, cookies: [] } })
  onTestFinished(async () => {
    await threads.close()
    rmSync(folder, { recursive: true })
  })
  const [home, album, whole] = ['home', 'album', 'whole'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  mkdirSync(home)
  mkdirSync(album)
  writeFileSync(join(home, 'a.txt'), 'private')
  symlinkSync(join(home, 'a.txt'), join(album, 'a.txt'))
  symlinkSync(home, whole)
  const { size, mtimeMs } = statSync(join(home, 'a.txt'))
  const hash = async (path: string, realPath?: string) => {
    const file = { path: join(path, 'a.txt'), name: 'a.txt', size, mtimeMs, within: { path, realPath } }
    const [error] = await threads.hashFile(file, new AbortController().signal).outcome
    return error?.originErr.code
  }
  expect(await hash(album, album)).toBe(LEADS_OUT)
  // Every user can exchange the link.
  chmodSync(folder, 0o777)
  expect(await hash(whole, whole)).toBe(LEADS_OUT)
  // The user has chosen a link.
  expect(await hash(whole, home)).toBeUndefined()
  expect(await hash(whole)).toBeUndefined()
  // The user has moved the folder and left a link to it.
  chmodSync(folder, 0o700)
  expect(await hash(whole, whole)).toBeUndefined()
})
