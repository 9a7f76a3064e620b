import { setClientVersion, setLocalEnvironment } from '#shared/env-config.ts'
import { getCurrentRouteName } from '#shared/navigation/routes.ts'
import { configureRequests, setCommonParams } from '#shared/request/index.ts'
import type { StartRecord } from '#shared/start-record.ts'
import { createAppQuenta, rendererTracker, startMonitoring } from '#shared/tracking/index.ts'
import { initUrlGlobals } from '#shared/url.ts'
import { shell } from '#shell/page'
import { getAppChannel } from './app-channel.ts'
import { getDeviceGuid, getMonitorUid, getPageName, getUid } from './identity.ts'
import { handleNeedRealName } from './real-name.ts'
import { userInfo, userStorage } from './user-info-cache.ts'

export interface PageOptions {
  /** Signs the user out; given by the main window only. Called once for a dead session. */
  readonly onSessionEnded?: () => unknown
  /** Small windows whose screens report nothing switch it off. */
  readonly reports?: boolean
  /** What the user's download privilege says of the speed. */
  readonly getSpeedLimit?: () => unknown
}

export interface Page {
  /** "main", "login", "preference" …; empty for a child window, which knows its page by its file. */
  readonly name: string
  readonly windowId: number
  readonly viewId: number
  readonly deviceId: string
  readonly start: StartRecord
}

/** The first call of every window's page, before its store is made and its first request leaves. */
export function startPage({ onSessionEnded, reports = true, getSpeedLimit }: PageOptions = {}): Page {
  const start = shell.startRecord as StartRecord
  if (start.override) setLocalEnvironment(start.override)
  setClientVersion(start.version)
  initUrlGlobals()
  const deviceId = getDeviceGuid()
  if (globalThis.VASKEL_GUID) setCommonParams({ jorv: globalThis.VASKEL_GUID })
  configureRequests({
    http: shell,
    platform: start.platform,
    onSessionEnded,
    onNeedRealName: handleNeedRealName,
  })
  userStorage.removeOldTokens()
  if (reports) startReports(deviceId, getSpeedLimit)
  return { name: getPageName(), windowId: shell.windowId, viewId: shell.viewId, deviceId, start }
}

// The collectors tell devices apart by the number that a machine got first.
const DEVICE_NUMBER = 'vemlo-stat-dn'

function startReports(deviceId: string, getSpeedLimit: PageOptions['getSpeedLimit']): void {
  if (globalThis.GUID && !localStorage.getItem(DEVICE_NUMBER)) {
    localStorage.setItem(DEVICE_NUMBER, globalThis.GUID)
  }
  startMonitoring({
    http: shell,
    runtime: 'page',
    deviceId,
    getUid: getMonitorUid,
    getCommonFields: () => ({
      c6: userInfo.getUserType(),
      c7: getCurrentRouteName(),
      c8: getAppChannel(),
    }),
    getPageFields: () => ({
      w_url: location.origin + location.pathname,
      w_title: document.title,
      ua: navigator.userAgent,
    }),
  })
  addEventListener('error', event => rendererTracker.reportJSError(event.error))
  addEventListener('unhandledrejection', event => rendererTracker.reportJSError(event.reason))
  const quenta = createAppQuenta({
    http: shell,
    deviceId,
    channel: getAppChannel(),
    getUid,
    getSpeedLimit,
    getRegSource: () => shell.call('biz.getRegSource'),
    // Nobody waits for it, and a click must not end in an error.
    recordClick: click => shell.call('biz.recordClick', click).catch(() => {}),
  })
  userStorage.on('cacheinfo:update', () => quenta.updateUid())
}
