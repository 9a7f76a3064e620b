import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { setLocalEnvironment } from '#shared/env-config.ts'
import { CrashService } from './crash-service.ts'

let dataDir: string
let sent: { url: string; text: string }[]
let status: number
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'crashes-'))
  sent = []
  status = 200
  setLocalEnvironment({ crashReporter: { host: 'https://crash.test' } })
})
afterEach(() => rmSync(dataDir, { recursive: true }))

const service = () =>
  new CrashService({
    dataDir,
    guid: 'g',
    http: {
      async request({ url, body }) {
        sent.push({ url, text: Buffer.from(body as Uint8Array).toString('latin1') })
        return { status, statusText: '', url, headers: {}, body: new Uint8Array() }
      },
    },
  })
const left = () => readdirSync(join(dataDir, 'crashes/pending'))

it('reports a process that ran out of memory, without private data of its user', async () => {
  const script = `
    import { reportOwnCrashes } from ${JSON.stringify(join(import.meta.dirname, 'crash-service.ts'))}
    reportOwnCrashes(${JSON.stringify(dataDir)})
    const all = []
    for (;;) all.push(new Array(100_000).fill('x' + all.length))`
  const args = [
    '--max-old-space-size=60',
    '--input-type=module',
    '--eval',
    script,
    '/home/someone/secret.txt',
  ]
  const { status: code } = spawnSync(process.execPath, args, { env: { ...process.env, SECRET: 'hush' } })
  expect([code === 0, left()]).toEqual([false, [expect.stringMatching(/\.json$/)]])
  await service().sendAll()
  expect([sent.length, left()]).toEqual([1, []])
  const [{ url, text } = { url: '', text: '' }] = sent
  expect(url).toBe('https://crash.test/monitor/crash/collect')
  expect(text).toMatch(/"event":"[^"]*(heap|memory)/i)
  for (const secret of ['hush', 'someone', dataDir, import.meta.dirname]) expect(text).not.toContain(secret)
})

it('keeps up to ten reports that the collector refuses, and sends them later', async () => {
  mkdirSync(join(dataDir, 'crashes/pending'), { recursive: true })
  for (let at = 0; at < 12; at++) writeFileSync(join(dataDir, 'crashes/pending', `${at}.dmp`), 'MDMP')
  status = 503
  await service().sendAll()
  expect(left()).toHaveLength(10)
  status = 200
  await service().sendAll()
  expect(left()).toEqual([])
})
