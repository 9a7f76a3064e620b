import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { Browser, whyNot } from './browser.ts'

it.each([
  {
    words: `[1:1:ERROR:process_singleton_posix.cc:1046] Failed to create socket directory.
      [1:1:ERROR:chrome_main_delegate.cc:624] Failed to create a ProcessSingleton for your profile directory.`,
    explanation: 'Nothing can be stored in',
  },
  {
    words:
      '[1:1:ERROR:process_singleton_posix.cc:367] The profile appears to be in use by another Chromium process',
    explanation: 'Another program uses the data folder /data',
  },
  {
    words: `[1:1:ERROR:ozone_platform_x11.cc:257] Missing X server or $DISPLAY
      [1:1:ERROR:env.cc:253] The platform failed to initialize.  Exiting.`,
    explanation: "can't be reached",
  },
  {
    words: `[1:1:ERROR:ozone_platform_wayland.cc:288] Failed to initialize Wayland platform
      [1:1:ERROR:env.cc:253] The platform failed to initialize.  Exiting.`,
    explanation: "can't be reached",
  },
  {
    words:
      '[1:1:ERROR:zygote_host_impl_linux.cc:130] No usable sandbox! If you want to live dangerously, use --no-sandbox.',
    explanation: 'sudo apt-get install chromium-sandbox',
  },
  { words: 'Segmentation fault', explanation: 'Chromium could not be started: Segmentation fault' },
])('explains why the browser does not start: "$explanation"', ({ words, explanation }) => {
  expect(whyNot(words, '/data').message).toContain(explanation)
})

/** A browser that prints its usual warnings, and then refuses to install our app. */
const REFUSING_BROWSER = `
const { readSync, writeSync } = require('node:fs')
console.error('[1:1:ERROR:dbus/bus.cc:405] Failed to connect to the bus')
const bytes = Buffer.alloc(65536)
for (let text = ''; ; ) {
  text += bytes.toString('utf8', 0, readSync(3, bytes))
  const commands = text.split('\\0')
  text = commands.pop()
  for (const command of commands) {
    const { id, method } = JSON.parse(command)
    const isRefused = method.startsWith('PWA.')
    const answer = isRefused ? { error: { message: 'blocked by policy' } } : { result: { userAgent: '' } }
    writeSync(4, JSON.stringify({ id, ...answer }) + '\\0')
  }
}`

it.each([
  {
    why: 'a running browser refuses our app, instead of the warnings in its output',
    // A script can't name Node.js in its first line if there is a blank in the path of Node.js.
    program: (folder: string) => `#!/bin/sh\nexec '${process.execPath}' '${folder}/browser.cjs'\n`,
    reason: 'blocked by policy',
  },
  {
    why: 'the system cannot run the browser, without its long command line',
    program: () => '#!/no/such/program',
    reason: 'ENOENT',
  },
])('reports why $why', async ({ program, reason }) => {
  const folder = await mkdtemp(join(tmpdir(), 'browser-'))
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })
  await writeFile(join(folder, 'browser.cjs'), REFUSING_BROWSER)
  await writeFile(join(folder, 'chromium'), program(folder), { mode: 0o700 })
  vi.stubEnv('PATH', folder)
  const options = { dataDir: folder, pagesPort: 9, headless: true, debugPort: false, softwareWebGL: false }
  const started = Browser.start(
    { ...options, network: {}, dumpFolder: undefined },
    () => {},
    () => {},
  )
  const message = expect.stringMatching(`^Chromium could not be started: .+${reason}`)
  await expect(started).rejects.toMatchObject({ code: 'BROWSER_FAILED', message })
})
