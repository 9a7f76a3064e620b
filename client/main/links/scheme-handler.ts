import { execFile } from 'node:child_process'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { APP_NAME } from '../start/app-name.ts'
import { DEEPLINK_SCHEME } from './deeplink.ts'

const FILE = 'vemlo-cloud-drive.desktop'
const LINK_TYPE = `x-scheme-handler/${DEEPLINK_SCHEME}`

/**
 * From then on, a link of ours that is clicked anywhere starts `command` with it. Linux desktops read this from a file;
 * on other systems it is a matter of the installation.
 */
export async function setAsDefaultProtocolClient(
  command: readonly string[],
  variables: NodeJS.ProcessEnv = process.env,
): Promise<void> {
  if (process.platform !== 'linux') return
  const folder = join(variables['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'applications')
  const path = join(folder, FILE)
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${APP_NAME}`,
    `Exec=${command.map(quoted).join(' ')} %u`,
    `MimeType=${LINK_TYPE};`,
    'NoDisplay=true',
    '',
  ].join('\n')
  if ((await readFile(path, 'utf8').catch(() => '')) === entry) return
  await mkdir(folder, { recursive: true })
  await writeFile(path, entry)
  await promisify(execFile)('xdg-mime', ['default', FILE, LINK_TYPE], { env: variables })
}

/**
 * Such a file is read twice: as text with two backslashes for one, then as a command line. Some readers know no quotation
 * marks, so plain words get none.
 */
function quoted(word: string): string {
  if (/^[\w@+=:,./-]+$/.test(word)) return word
  const inQuotes = word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')
  return `"${inQuotes.replaceAll('\\', '\\\\')}"`
}
