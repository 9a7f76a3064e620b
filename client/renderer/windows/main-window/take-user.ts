import { getQueryParam } from '#shared/url.ts'
import { userStorage } from '../../foundation/user-info-cache.ts'
import { dispatch } from '../../store/index.ts'

/**
 * Stores the id of the window's user without waiting for the service, since caches are read by this id. The page's
 * address contains the id. A stored record of another user is left from an earlier sign-in, and is removed.
 */
export function takeUser(): void {
  const cached = userStorage.getInfo()?.uid
  const uid = getQueryParam('uid') || cached
  if (cached && String(cached) !== uid) userStorage.clear()
  if (uid) globalThis.user = { uid }
  dispatch.user.recall()
}
