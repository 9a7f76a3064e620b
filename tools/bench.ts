// Compares our speed with that of known programs that do the same work. Arguments select some of the benchmarks by
// their file names.
import { buildPages } from './build-pages.ts'
import { loadScripts } from './lib/scripts.ts'

const scripts = await loadScripts<{ bench(): Promise<void> }>('bench')
await buildPages()
let failed = false
for (const { name, script } of scripts) {
  console.log(`\n# ${name}`)
  try {
    await script.bench()
  } catch (error) {
    console.error(error)
    failed = true
  }
}
process.exit(failed ? 1 : 0)
