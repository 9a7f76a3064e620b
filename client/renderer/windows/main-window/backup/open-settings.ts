import type { EBackupType } from '#shared/backup/kinds.ts'
import { bridge } from '../../../foundation/bridge.ts'

/** The settings of backups; with a kind, its own are open. */
export function openBackupSettings(type?: EBackupType): void {
  const query = { tab: 'backup', ...(type && { backup: `expand${type}` }) }
  const opened = bridge.invoke('sys.openWindow', { name: 'preference', data: { query } })
  opened.catch(error => console.error('[backup] settings', error))
}
