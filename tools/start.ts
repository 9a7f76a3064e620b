// The client with a cloud of its own; both keep what they know in one data folder.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { startCloud } from '#cloud'
import { takeInstance } from '../shell/host/instance.ts'
import { buildPages } from './build-pages.ts'
import { startClient } from './lib/client.ts'
import { root } from './lib/processes.ts'

/** A client that stores its last work gets this long before it is ended. */
const PATIENCE_MS = 15_000

const { values, positionals } = parseArgs({
  options: { data: { type: 'string' }, demo: { type: 'boolean' } },
  allowPositionals: true,
})
const dataDir = resolve(values.data ?? join(root, 'data/client'))

let client: ChildProcess | undefined
let stopping = false

const instance = await takeInstance(join(dataDir, 'start'), positionals, (args, folder) => {
  // The client that runs gets them from a second one, as it does from the desktop.
  if (client) startClient({ dataDir, args, folder })
})
if (!instance.first) {
  console.log('The client already runs with this data folder; it has been told.')
  process.exit(0)
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, stop)

const [cloud] = await Promise.all([startCloud({ dataDir, demo: values.demo }), buildPages()])
console.log(`Control page of the cloud: ${cloud.control.address}/#${cloud.control.token}`)
let code = 0
if (!stopping) {
  client = startClient({ dataDir, args: positionals })
  ;[code] = await once(client, 'exit')
}
await cloud.close()
await instance.release()
process.exit(code ?? 1)

/** Comes more than once: the terminal signals every process, and each passes it on. */
function stop(): void {
  if (stopping) return
  stopping = true
  client?.kill('SIGTERM')
  setTimeout(() => client?.kill('SIGKILL'), PATIENCE_MS).unref()
}
