// Types, lint rules and all tests, the journeys among them. Words after "npm test --" pick test files instead.
import { checks } from './check.ts'
import { runAll } from './lib/processes.ts'

const files = process.argv.slice(2)
process.exit(await runAll([...(files.length ? [] : checks), ['vitest', 'run', ...files]]))
