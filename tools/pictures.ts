// Saves a picture of every window and dialog, to look at what users see. Arguments pick some by their file names.
import { mkdir, rm } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { buildPages } from './build-pages.ts'
import { root } from './lib/processes.ts'
import { loadScripts } from './lib/scripts.ts'

const scripts = await loadScripts<{ pictures(target: { folder: string }): Promise<void> }>('pictures')
await buildPages()
let failed = false
for (const { name, script } of scripts) {
  const folder = join(root, 'pictures', name)
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  try {
    await script.pictures({ folder })
    console.log(`${name}: ${relative(root, folder)}/`)
  } catch (error) {
    // The others are still worth a look.
    console.error(`${name}:`, error)
    failed = true
  }
}
process.exit(failed ? 1 : 0)
