import { envConfig } from '#shared/env-config.ts'
import { tracker } from '#shared/tracking/index.ts'
import type { Capability } from '../capability.ts'
import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { LinkProbe } from './link-probe.ts'
import { ParseWindows } from './parse-windows.ts'
import { readTorrentLink } from './torrent-file.ts'

const SIZE_MS = 5000

/**
 * Opens the windows in which the user saves links and torrents. Tells these windows what a link leads to, and how large
 * the file is.
 */
export const linkSaving = (main: Main) => {
  const { network } = main.shell
  const parseWindows = new ParseWindows(main)
  const probe = new LinkProbe({
    start: async () => ({ network: await network.handover(), dnsResolver: envConfig.dnsResolver }),
    report: (error, fields) => tracker.logError(error, fields),
    log,
  })
  return {
    name: 'link-saving',
    windows: { parse_resource: data => parseWindows.openModalParseResource({ data }) },
    handlers: {
      'resource.readTorrent': path => readTorrentLink(path),
      async 'resource.getSize'(url) {
        try {
          const { status, headers, cancel } = await network.publicHttp.stream({ url, timeout: SIZE_MS })
          cancel()
          // Ignore the length of an error page, since it says nothing about the file.
          return status >= 200 && status < 300 ? Number(headers['content-length']) || 0 : 0
        } catch {
          return 0
        }
      },
      'resource.probe': task => probe.detectUrl(task),
    },
    quit: () => probe.stop(),
  } satisfies Capability
}
