// Opens the gallery: the main window's frame and all shared controls, for every kind of membership, without a user and
// a cloud.
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startShell } from '#shell/host'
import { buildPages, pagesDir } from './build-pages.ts'

await buildPages()
const dataDir = await mkdtemp(join(tmpdir(), 'vemlo-gallery-'))
const shell = await startShell({
  name: 'Vemlo网盘',
  version: '1.0.0',
  dataDir,
  pageDirs: [pagesDir],
  pageScheme: 'vemlocd',
  startRecord: () => ({}),
  answer(_, method) {
    if (method === 'app.close') return window.destroy()
    if (method === 'app.minimize') return window.minimize()
    if (method === 'app.maximize') return window.maximize()
    return method === 'app.normalize' ? window.restore() : null
  },
  log: (level, text) => console.log(level, text),
})
const window = await shell.windows.open({ url: 'gallery.html', width: 1200, height: 768 })
await Promise.race([
  new Promise(closed => window.on('closed', () => closed(null))),
  once(process, 'SIGINT'),
  once(process, 'SIGTERM'),
])
await shell.close()
await rm(dataDir, { recursive: true, force: true, maxRetries: 5 })
