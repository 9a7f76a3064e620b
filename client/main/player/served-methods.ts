import type { QuentaSdk } from '#shared/tracking/quenta-sdk.ts'
import type { EvokePayload } from '#shared/window-commands.ts'
import type { Main } from '../main.ts'
import type { PlayerServedMethods } from './flutter-bridge.ts'

const FOLDERS = ['appData', 'userData', 'cache', 'downloads', 'temp'] as const

/**
 * Requests that a player's page may send. The page never gets the user's cookies, since the main process loads the
 * media itself.
 */
export function playerServedMethods(
  { shell, stores, windowManager }: Main,
  quenta: QuentaSdk,
): PlayerServedMethods {
  const nothing = () => {}
  return new Map<string, (data: any) => unknown>([
    ['account.getUserInfo', () => stores.userInfoHolder.getUserInfo()],
    [
      'sys.getAppPath',
      ({ dirName }) => {
        const name = FOLDERS.find(name => name === dirName)
        return { path: name ? shell.system.path(name) : '' }
      },
    ],
    [
      'sys.evokeMainWindow',
      async (payload: EvokePayload) => {
        if (payload?.needEvokeMain !== false) await windowManager.reshowMainBrowserWindow()
        windowManager.broadcast('evokeApp:dispatch', payload)
      },
    ],
    ['sys.orvikProcess', () => ({})],
    ['quenta.pageview', ({ pageName, data }) => quenta.pageview(pageName, data)],
    ['quenta.click', ({ arg1, data }) => quenta.click(arg1, data)],
    ['quenta.exposure', ({ arg1, data }) => quenta.exposure(arg1, data)],
    ['quenta.event', ({ arg1, data }) => quenta.event(arg1, data)],
    ['quenta.baseParams', ({ data }) => quenta.baseParam(data)],
    ['quenta.others', ({ eventId, arg1, data }) => quenta.event(arg1, { ...data, event_id: eventId })],
    ['ON_FLUTTER_WINDOW_VIDEO_CLOSE', nothing],
    ['ON_FLUTTER_WINDOW_VIDEO_SHOW', nothing],
    ['ON_FLUTTER_WINDOW_AUDIO_CLOSE', nothing],
    ['ON_FLUTTER_WINDOW_AUDIO_SHOW', nothing],
  ])
}
