// Types and lint rules, the import arrows among them.
import { runAll } from './lib/processes.ts'

process.exit(
  await runAll([
    ['biome', 'check', '--error-on-warnings', '.'],
    ['tsc', '-p', 'tsconfig.node.json'],
    ['tsc', '-p', 'tsconfig.pages.json'],
  ]),
)
