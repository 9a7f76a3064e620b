import { closeSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { LogFile } from './log-file.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

it('writes the time, level and scope of each line, and removes the oldest files', () => {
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

it('cuts off extremely long texts', () => {
  const file = new LogFile(join(folder, 'main.log'))
  file.write('info', '', ['answer', 'x'.repeat(40_000_000)])
  file.close()
  const written = readFileSync(file.path, 'utf8')
  expect(written).toMatch(/ answer x+\n$/)
  expect(written.length).toBeLessThan(1_000_000)
})

it('does not throw when its disk fails, and continues with the next line', () => {
  const file = new LogFile(join(folder, 'main.log'))
  file.write('info', '', ['before'])
  closeSync(file['file'] as number)
  file.write('info', '', ['lost'])
  file.write('info', '', ['after'])
  file.close()
  expect(readFileSync(file.path, 'utf8').match(/\w+$/gm)).toEqual(['before', 'after'])
})

it('keeps secrets out of the file, in whatever form they are logged', () => {
  const file = new LogFile(join(folder, 'main.log'))
  const error = Object.assign(new Error('GET http://me:S1@proxy.test:80/'), {
    url: 'https://a.test/s/1?pwd=S2',
  })
  file.write('info', '', [
    '[api]',
    { uid: 'u1', pus: 'S=3', sToken: "S'4", headers: { cookie: 'S=5' }, passcode: 7531, size: 1 },
  ])
  file.write('info', '', [
    '[copied] 链接 https://a.test/s/1 提取码：S6',
    'token="S8" count=3',
    '{"stoken":"S7","size":2,"sms_code":7532',
    'passcode: S9',
    error,
  ])
  file.close()
  const written = readFileSync(file.path, 'utf8')
  expect(written).not.toMatch(/S\W?\d|753/)
  for (const kept of [
    "uid: 'u1'",
    'size: 1',
    '链接 https://a.test/s/1 ',
    '"size":2',
    'count=3',
    'http://proxy.test:80/',
  ]) {
    expect(written).toContain(kept)
  }
})
