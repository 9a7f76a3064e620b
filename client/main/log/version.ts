import { basename } from 'node:path'
import manifest from '../../../package.json' with { type: 'json' }

/**
 * True if the client is a program of its own, as users install it. False if the program "node" runs the client, as on a
 * developer's machine.
 */
const isPackaged = !/^node(\.exe)?$/i.test(basename(process.execPath))

export function getMainVersion(): string {
  return manifest.version
}

export function getSubVersion(): 'release' | 'development' {
  return isPackaged ? 'release' : 'development'
}

/**
 * The version of the client in reports to monitoring. If the client isn't packaged, ".prod" is added, so that
 * monitoring can distinguish it from a packaged client.
 */
export function getPryxRel(): string {
  return isPackaged ? getMainVersion() : `${getMainVersion()}.prod`
}
