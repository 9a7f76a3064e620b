import { isServiceAddress } from '#shared/request/index.ts'
import type { MonitoringSettings } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { getDeviceGuid, getMonitorUid } from '../identity.ts'
import { getPageFields } from './page-fields.ts'

/**
 * Lets the browser send a record, even after the page has ended. The policy of our pages allows this only to HTTPS
 * addresses.
 */
export function beacon(url: string, body?: string): boolean {
  return url.startsWith('https:') && navigator.sendBeacon(url, body)
}

/**
 * The secret in the addresses of pictures. Reports must not contain it: any program on the computer could use it to
 * read the user's pictures from the server of our pages.
 */
const secret = shell.pictureUrl('').split('/')[2]

/**
 * The addresses of pictures from other sites, such as the icons of these sites. Reports must not contain them, since
 * they show where the user has been.
 */
const FOREIGN_PICTURE = /picture\?public&(amp;)?url=[\w.~!*'()%-]*/g

/** The windows that can show titles and addresses of sites. Reports must not contain these. */
export const SHOWS_SITES = /\/(window-explorer|modal-search|modal-parse-resource)/

const ADDRESS = /https?(?::\/\/|%3A%2F%2F)[^\s"'\\<>&]+/gi

export function hidePrivate(line: string, page = location.pathname): string {
  const text = (secret ? line.replaceAll(secret, '***') : line).replace(FOREIGN_PICTURE, 'external')
  return SHOWS_SITES.test(page)
    ? text.replace(ADDRESS, url => (isServiceAddress(url) ? url : 'external'))
    : text
}

export function pageSettings(): MonitoringSettings {
  return {
    http: shell,
    runtime: 'page',
    deviceId: getDeviceGuid(),
    getUid: getMonitorUid,
    getPageFields,
    beacon,
    storage: localStorage,
    hide: line => hidePrivate(line),
  }
}
