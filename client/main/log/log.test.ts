import { closeSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { hideSecrets } from './hide-secrets.ts'
import { LogFile } from './log-file.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

it('tells time, level and scope of each line, and removes the oldest files', () => {
  const file = new LogFile(join(folder, 'main.log'), 2000)
  for (let i = 0; i < 200; i++) {
    file.write('error', 'database', ['[DBManager] %s', `line ${i}`, { cause: { code: 'E' } }])
  }
  file.close()
  expect(readdirSync(folder).sort()).toEqual(['main.1.log', 'main.2.log', 'main.3.log', 'main.log'])
  const last = readFileSync(file.path, 'utf8').trim().split('\n').at(-1)
  expect(last).toMatch(
    /^\d{4}-\d\d-\d\dT[\d:.]+Z error \(database\) \[DBManager\] line 199 \{ cause: \{ code: 'E' \} \}$/,
  )
})

it('holds nobody up with a text that is too long for it', () => {
  const file = new LogFile(join(folder, 'main.log'))
  file.write('info', '', [`token="${'x'.repeat(40_000_000)}"`])
  file.write('info', '', ['after'])
  file.close()
  expect(readFileSync(file.path, 'utf8')).toMatch(/ after\n$/)
})

it('holds nobody up when its disk fails, and goes on when it can', () => {
  const file = new LogFile(join(folder, 'main.log'))
  file.write('info', '', ['before'])
  closeSync(file['file'] as number)
  file.write('info', '', ['lost'])
  file.write('info', '', ['after'])
  file.close()
  expect(readFileSync(file.path, 'utf8').match(/\w+$/gm)).toEqual(['before', 'after'])
})

it.each([
  [
    "{ uid: 'u1', pus: 'k=3', sToken: 'x\\'y', name: 'a' }",
    "{ uid: 'u1', pus: '***', sToken: '***', name: 'a' }",
  ],
  ['{"accessToken":"abc","size":1}', '{"accessToken":"***","size":1}'],
  ['cookie: __uid=1; __pus=abc', 'cookie: ***'],
  ['__uid=1; __pus=abc; x=1', '__uid=1; __pus=***; x=1'],
  ['https://a.test/x?service_ticket=abc&fr=pc', 'https://a.test/x?service_ticket=***&fr=pc'],
  ['status: 3, list=4', 'status: 3, list=4'],
])('%s is written as %s', (text, written) => {
  expect(hideSecrets(text)).toBe(written)
})
