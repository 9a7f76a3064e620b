import { getQueryParam } from '#shared/url.ts'
import { userStorage } from '../../foundation/user-info-cache.ts'
import { dispatch } from '../../store/index.ts'

/**
 * Says whose window this is before the service has answered: caches are read by this id. The page's address comes from
 * the main process, which has read the login cookie; a record of somebody else is from an earlier sign-in.
 */
export function takeUser(): void {
  const cached = userStorage.getInfo()?.uid
  const uid = getQueryParam('uid') || cached
  if (cached && String(cached) !== uid) userStorage.clear()
  if (uid) globalThis.user = { uid }
  dispatch.user.recall()
}
