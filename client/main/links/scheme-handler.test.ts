import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { setAsDefaultProtocolClient } from './scheme-handler.ts'

it('makes the desktop start the client with our links', async ({ skip }) => {
  skip(!existsSync('/usr/bin/xdg-mime'), 'lacks xdg-mime')
  const home = mkdtempSync(join(tmpdir(), 'desktop-'))
  const variables = {
    ...process.env,
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CONFIG_HOME: join(home, 'config'),
  }
  await setAsDefaultProtocolClient(['/opt/my client/run', '--data', '/home/a$b/100%'], variables)
  const query = ['query', 'default', 'x-scheme-handler/vemloclouddrive']
  const handler = execFileSync('xdg-mime', query, { env: variables, encoding: 'utf8' }).trim()
  const entry = readFileSync(join(home, 'data/applications', handler), 'utf8')
  expect(entry).toContain(String.raw`Exec="/opt/my client/run" --data "/home/a\\$b/100%%" %u`)
  rmSync(home, { recursive: true })
})
