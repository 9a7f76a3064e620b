// Starts the operator's services without a client. Any number of clients can then use them.
import { join } from 'node:path'
import { startCloud } from '#cloud'
import { root } from './lib/processes.ts'
import { readOptions, reportTrouble } from './lib/report-trouble.ts'

const { values } = readOptions({
  options: { data: { type: 'string' }, port: { type: 'string' }, demo: { type: 'boolean' } },
})
const dataDir = values.data ?? join(root, 'data/cloud-alone')
reportTrouble(dataDir)
const cloud = await startCloud({
  dataDir,
  demo: values.demo,
  port: values.port === undefined ? undefined : Number(values.port),
})
const { address, token } = cloud.control
console.log(`The cloud is running. Its data and environment.json are in ${dataDir}
  services      ${cloud.addresses.drive}
  phone         ${address}/#${token}
  tools         ${address}/tools#${token}`)

async function end(): Promise<void> {
  for (const signal of SIGNALS) process.off(signal, end)
  await cloud.close()
  process.exit(0)
}
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const
for (const signal of SIGNALS) process.on(signal, end)
