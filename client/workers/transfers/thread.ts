import { setTimeout as wait } from 'node:timers/promises'
import { type MessagePort, parentPort, workerData } from 'node:worker_threads'
import { envConfig, setClientVersion, setLocalEnvironment } from '#shared/env-config.ts'
import { configureRequests, type HttpPort, setCommonParams } from '#shared/request/index.ts'
import { flushMonitoring, startMonitoring, tracker } from '#shared/tracking/index.ts'
import type { EngineStart, FromEngine, ToEngine } from '#shared/transfers/thread-messages.ts'
import { encode, PLAIN_JSON } from '#shell/messages'
import { type Cookie, type NetworkHandover, openThreadClients, type TakeCookies } from '#shell/threads'
import { toTaskError } from './base-task.ts'
import { openByteThreads } from './bytes/index.ts'
import { TransferEngine } from './engine.ts'
import { reportRequests } from './request-reports.ts'

const REPORTING_PATIENCE_MS = 500

/** Starting a thread for them takes as long as so many requests. */
const MANY = 20
/** Those of the last second. */
let lately = 0

const port = parentPort!
const start = workerData as EngineStart
const network = start.network as NetworkHandover
const tell = (message: FromEngine) => port.postMessage(message)

if (start.override) setLocalEnvironment(start.override)
setClientVersion(String(start.commonParams['ve']))
setCommonParams(start.commonParams)
const takeCookies: TakeCookies = (url, lines) => tell({ op: 'set-cookies', url, lines })
const clients = openThreadClients(network, takeCookies)
const bytes = openByteThreads({
  network,
  takeCookies,
  ...(start.filePort && { filePort: start.filePort }),
})
configureRequests({
  http: fromWebSite(clients.http),
  many: fromWebSite({ request: request => (isBusy() ? bytes : clients.http).request(request) }),
  fallback: fromWebSite(clients.fallback),
  platform: start.platform,
  onSessionEnded: () => engine.endSession(),
  onNeedRealName: (url, data) => tell({ op: 'event', event: write({ name: 'needRealName', url, data }) }),
})
startMonitoring({
  http: clients.http,
  runtime: 'main',
  deviceId: start.deviceId,
  getUid: () => start.uid,
  getCommonFields: () => start.reports.common,
  getPageFields: () => start.reports.machine,
})
reportRequests()

const encryptions = new Map<number, (text: string) => void>()
let lastEncryption = 0
const engine = new TransferEngine({
  databaseFile: start.databaseFile,
  logsFolder: start.logsFolder,
  backup: start.backup,
  bytes,
  tell: event => tell({ op: 'event', event: write(event) }),
  encrypt: text =>
    new Promise(resolve => {
      const id = ++lastEncryption
      encryptions.set(id, resolve)
      tell({ op: 'encrypt', id, text })
    }),
})

function isBusy(): boolean {
  setTimeout(() => lately--, 1000).unref()
  return ++lately > MANY
}

/** The drive service takes requests of its web site only. */
function fromWebSite(port: HttpPort): HttpPort {
  const site = { origin: envConfig.cloudPanUrl, referer: envConfig.cloudPanUrl }
  return { request: request => port.request({ ...request, headers: { ...site, ...request.headers } }) }
}

/** Records are plain data; members without a value are left out. */
function write(value: unknown): string {
  return value === undefined ? encode(value) : PLAIN_JSON + JSON.stringify(value)
}

// Else the fault of one task ends the transfers of all others, and again after each start.
process.on('unhandledRejection', error => {
  console.error('[transfers] a fault that nobody has handled', error)
  tracker.logError(error)
})

port.on('message', async (message: ToEngine) => {
  switch (message.op) {
    case 'call':
      try {
        const value = await engine.call(message.name, message.request as never)
        tell({ op: 'answer', id: message.id, value: write(value) })
      } catch (error) {
        tell({ op: 'refusal', id: message.id, error: toTaskError(error as Error) })
      }
      return
    case 'cookies':
      clients.setCookies(message.cookies as Cookie[])
      bytes.setCookies(message.cookies as Cookie[])
      engine.renewSession()
      return
    case 'encrypted':
      encryptions.get(message.id)?.(message.text)
      encryptions.delete(message.id)
      return
    case 'rows':
      engine.backups.connect(message.port as MessagePort)
      return
    case 'backup':
      engine.backups.setSurroundings(message.changed)
      return
    case 'close':
      await engine.close(message)
      // Whoever quits doesn't wait for a collector that says nothing.
      await Promise.race([flushMonitoring(), wait(REPORTING_PATIENCE_MS, null, { ref: false })])
      await clients.close()
      tell({ op: 'closed' })
      port.close()
  }
})
