import { randomBytes } from 'node:crypto'
import type { Capability } from '../capability.ts'
import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { openSecurityComponent } from '../security/security-component.ts'
import { SettingsFile } from '../stores/settings-file.ts'
import { asUserId } from '../stores/user-id.ts'
import { Bookmarks } from './bookmarks.ts'
import { VisitedPages } from './visited-pages.ts'

const KEY = 'bookmark_key'

/** The records that the in-app browser keeps for each user: visited pages and bookmarks. */
export function createUserRecords({ shell, stores, kravo }: Pick<Main, 'shell' | 'stores' | 'kravo'>) {
  const files: SettingsFile[] = []
  const open = (name: string) => {
    const file = new SettingsFile(shell.system.path('userData'), name, log)
    files.push(file)
    return file
  }
  /**
   * Encrypts and decrypts the bookmarks on this computer. The key lies in the settings' folder, which other users of
   * the computer can't open.
   */
  const cipher = () => {
    let key = stores.kvStore.get(KEY)
    if (typeof key !== 'string' || Buffer.from(key, 'base64').length !== 32) {
      key = randomBytes(32).toString('base64')
      stores.kvStore.set(KEY, key)
    }
    return openSecurityComponent(key as string)
  }

  const users = new Map<string, { visits: VisitedPages; bookmarks: Bookmarks }>()
  /** Returns the visited pages and the bookmarks of the signed-in user, or null if nobody is signed in. */
  function current() {
    const uid = asUserId(stores.userInfoHolder.getUserInfo().uid)
    if (!uid) return null
    let records = users.get(uid)
    if (!records) {
      const decrypt = (secretStr: string) => kravo.decryption({ secretStr })
      const { http } = shell.network
      const options = { file: open(`bookmarks-${uid}`), cipher: cipher(), decrypt, http }
      records = { visits: new VisitedPages(open(`visits-${uid}`)), bookmarks: new Bookmarks(options) }
      users.set(uid, records)
    }
    return { uid, ...records }
  }

  const handlers = {
    'visits.add'(visit) {
      const user = current()
      return user?.uid === visit.uid ? user.visits.add(visit) : ''
    },
    'visits.describe': ({ id, ...page }) => current()?.visits.describe(id, page),
    'visits.list': () => current()?.visits.list() ?? [],
    'visits.remove': ids => current()?.visits.remove(ids),
    'visits.uncount': url => current()?.visits.uncount(url),
    'bookmarks.list': () => current()?.bookmarks.list() ?? [],
    async 'bookmarks.fetch'() {
      const user = current()
      if (!user) return []
      const badge = (stores.userInfoHolder.getUserInfo() as { userInfo?: { mobilekps?: unknown } }).userInfo
        ?.mobilekps
      await user.bookmarks.fetch(String(badge ?? ''))
      // If another user has signed in while the service was asked, they must not see these bookmarks.
      return current()?.uid === user.uid ? user.bookmarks.list() : []
    },
  } satisfies Capability['handlers']

  return { handlers, flush: () => Promise.all(files.map(file => file.flush())) }
}
