import type { MonitoringSettings } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { getDeviceGuid, getMonitorUid } from '../identity.ts'
import { getPageFields } from './page-fields.ts'

/** The browser sends it, also when the page has ended. The policy of our pages allows it HTTPS alone. */
export function beacon(url: string, body?: string): boolean {
  return url.startsWith('https:') && navigator.sendBeacon(url, body)
}

/** What all reporters of a page have in common. */
export function pageSettings(): MonitoringSettings {
  // Whoever knows it can read the user's pictures from the server of our pages.
  const secret = shell.pictureUrl('').split('/')[2]
  return {
    http: shell,
    runtime: 'page',
    deviceId: getDeviceGuid(),
    getUid: getMonitorUid,
    getPageFields,
    beacon,
    storage: localStorage,
    ...(secret && { secret }),
  }
}
