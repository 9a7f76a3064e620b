import type { EBackupType } from '#shared/backup/kinds.ts'
import { bridge } from '../../../foundation/bridge.ts'

/** Opens the settings for backups. If `type` is given, the section for this kind of folder is unfolded. */
export function openBackupSettings(type?: EBackupType): void {
  const query = { tab: 'backup', ...(type && { backup: `expand${type}` }) }
  const opened = bridge.invoke('sys.openWindow', { name: 'preference', data: { query } })
  opened.catch(error => console.error('[backup] could not open the settings', error))
}
