import { getQueryParam } from '#shared/url.ts'
import { shell } from '#shell/page'
import { userStorage } from './user-info-cache.ts'

/** The name of this page, for example "main", "login" or "preference". */
export function getPageName(): string {
  return getQueryParam('name') ?? ''
}

export function getDeviceGuid(): string {
  return getQueryParam('guid') || shell.startRecord.deviceId || ''
}

/** Empty while nobody is signed in. */
export function getUid(): string {
  return String(userStorage.getField('uid') || getQueryParam('uid') || '')
}

/** The id under which the monitoring stores this page's records. */
export function getMonitorUid(): string {
  const { originUid, nickname } = userStorage.getInfoLike()
  return [originUid, nickname].filter(Boolean).join('_') || getDeviceGuid()
}
