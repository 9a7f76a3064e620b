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
 * The client's version in reports to monitoring. Despite its name, the ending ".prod" marks a developer's client, not
 * an installed one.
 */
export function getPryxRel(): string {
  return isPackaged ? getMainVersion() : `${getMainVersion()}.prod`
}
