// Types and lint rules, the import arrows among them.
import { runAll } from './lib/processes.ts'

export const checks = [
  ['biome', 'check', '--error-on-warnings', '.'],
  ['tsc', '-p', 'tsconfig.node.json'],
  ['tsc', '-p', 'tsconfig.pages.json'],
  ['tsc', '-p', 'tsconfig.journeys.json'],
] as const

if (import.meta.main) process.exit(await runAll(checks))
