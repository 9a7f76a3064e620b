// A client that is killed and started again. It backs up one folder, and ends when it is told to.
import { parseArgs } from 'node:util'
import { openTransfers, type Session } from '../../tools/lib/transfers.ts'

export interface BackupWork {
  readonly dataDir: string
  readonly home: string
  readonly session: Session
  readonly root: string
}

const { positionals } = parseArgs({ allowPositionals: true })
const { root, ...work }: BackupWork = JSON.parse(positionals[0]!)
const transfers = openTransfers(work)
const user = { isSVip: true, totalCapacity: 0 }
let added = false

async function add(): Promise<void> {
  const { restored, folders } = await transfers.call('joinBackups', user)
  if (!restored || added) return
  if (folders.length === 0) {
    const { success } = await transfers.call('createBackup', { dirPath: root })
    if (!success) return
  }
  added = true
  process.stdout.write('added\n')
}

setInterval(() => void add().catch(() => {}), 100)
process.once('SIGTERM', async () => {
  await transfers.close()
  process.exit(0)
})
