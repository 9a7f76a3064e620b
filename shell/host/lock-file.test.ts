import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { lockFile } from './lock-file.ts'

it('names the lock file if the user may not use it', ({ skip }) => {
  skip(process.getuid?.() === 0, 'root may use every file')
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'lock')
  writeFileSync(file, '', { mode: 0 })
  expect(() => lockFile(file)).toThrow(file)
})
