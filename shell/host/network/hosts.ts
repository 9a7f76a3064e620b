import { lookup } from 'node:dns'
import type { LookupFunction } from 'node:net'
import { isAmong } from '../../hosts.ts'

/**
 * Returns a function that looks up the address of a host. The system doesn't know names such as "drive.localhost", so
 * the function itself returns this machine's address for them.
 */
export function createLookup(loopbackHosts: readonly string[] = []): LookupFunction {
  const suffixes = ['localhost', ...loopbackHosts].map(suffix => `.${suffix.replace(/^\./, '')}`)
  return (hostname, options, callback) => {
    if (!isAmong(hostname, suffixes)) return lookup(hostname, options, callback)
    const address = '127.0.0.1'
    if (options.all) callback(null, [{ address, family: 4 }])
    else callback(null, address, 4)
  }
}

/** Address patterns as browsers know them: "https://*.drive.example/*", "*://drive.example/*", "https://*\/*". */
export function createUrlFilter(patterns: readonly string[]): (url: URL) => boolean {
  const rules = patterns.map(pattern => {
    const parts = /^(\*|https?):\/\/([^/]+)(\/.*)$/.exec(pattern)
    if (!parts) throw new TypeError(`"${pattern}" is not a valid address pattern`)
    const [, scheme = '', host = '', path = ''] = parts
    const quoted = path.split('*').map(text => text.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
    return {
      scheme: scheme === '*' ? undefined : `${scheme}:`,
      hosts: host === '*' ? undefined : [host.replace(/^\*\./, '.')],
      path: path === '/*' ? undefined : new RegExp(`^${quoted.join('.*')}$`),
    }
  })
  return url =>
    rules.some(
      ({ scheme, hosts, path }) =>
        (!scheme || url.protocol === scheme) &&
        (!hosts || isAmong(url.hostname, hosts) || isAmong(url.host, hosts)) &&
        (!path || path.test(url.pathname + url.search)),
    )
}
