import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { setAsDefaultProtocolClient } from './scheme-handler.ts'

/** Takes the link of this start, and those of later ones. */
export function followLinks(main: Main): void {
  const { shell, argv, deeplinkHandler, nivoltLinkCache, launchSource, events } = main
  // A run that nobody sees leaves the user's desktop as it is.
  if (shell.abilities.visibleWindows) {
    const ownWords = process.argv.slice(1, process.argv.length - argv.length + 1)
    const command = [process.execPath, ...process.execArgv, ...ownWords]
    setAsDefaultProtocolClient(command).catch(error => log.warn('[links] no handler of links', error))
  }
  deeplinkHandler.parseArgvAndBroadcast(argv)
  events.on('second-instance', ({ argv }) => {
    deeplinkHandler.parseArgvAndBroadcast(argv)
    nivoltLinkCache.parse(argv)
  })
  events.on('signed-out', () => {
    deeplinkHandler.clearInfo()
    launchSource.resetSource()
  })
}
