import { mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { LEADS_OUT } from '../../leads-out.ts'
import { openByteThreads } from './index.ts'

it('uploads no private file if a link to it replaces a file that was already listed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'exchanged-'))
  const threads = openByteThreads({ network: { network: {}, cookies: [] } })
  onTestFinished(async () => {
    await threads.close()
    rmSync(folder, { recursive: true })
  })
  const secret = join(folder, 'secret.txt')
  const path = join(folder, 'shared/photo.txt')
  mkdirSync(join(folder, 'shared'))
  writeFileSync(secret, 'secret')
  symlinkSync(secret, path)
  const { size, mtimeMs } = statSync(secret)
  const hashWithin = async (within: string) => {
    const file = { path, name: 'photo.txt', size, mtimeMs, within }
    return threads.hashFile(file, new AbortController().signal).outcome
  }
  expect(await hashWithin(join(folder, 'shared'))).toMatchObject([{ originErr: { code: LEADS_OUT } }])
  // A link to another file of the same folder is uploaded like a file.
  expect(await hashWithin(folder)).toMatchObject([null, { sha1: expect.any(String) }])
})
