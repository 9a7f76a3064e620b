import { getQueryParam } from '#shared/url.ts'
import { userStorage } from '../../foundation/user-info-cache.ts'
import { dispatch } from '../../store/index.ts'

/**
 * Stores the id of the window's user, since caches are read by this id. The id comes from the page's address, without
 * waiting for the service. The stored record of another user is removed.
 */
export function takeUser(): void {
  const cached = userStorage.getInfo()?.uid
  const uid = getQueryParam('uid') || cached
  if (cached && String(cached) !== uid) userStorage.clear()
  if (uid) globalThis.user = { uid }
  dispatch.user.recall()
}
