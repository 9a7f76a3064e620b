import { getQueryParam } from '#shared/url.ts'
import { userStorage } from '../../foundation/user-info-cache.ts'
import { dispatch } from '../../store/index.ts'

/**
 * Shows the stored data of the user until the service answers. If the page's address contains the id of another user,
 * removes the data instead.
 */
export function takeUser(): void {
  const cached = userStorage.getInfo()?.uid
  const uid = getQueryParam('uid') || cached
  if (cached && String(cached) !== uid) userStorage.clear()
  if (uid) globalThis.user = { uid }
  dispatch.user.recall()
}
