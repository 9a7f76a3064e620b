import { Refusal } from '../core/answers.ts'
import { newId } from '../core/cipher.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, textField } from '../core/fields.ts'
import type { Files } from '../files/index.ts'
import { registerBookmarks } from './bookmarks.ts'
import { Catalogue } from './catalogue.ts'
import { CloudTasks } from './cloud-tasks.ts'
import { registerOffline } from './offline.ts'
import { sampleTasks } from './samples.ts'
import { registerTaskLists } from './task-lists.ts'
import { registerWebSearch } from './web-search.ts'

export function registerLinkSaving(cloud: Cloud, files: Files): void {
  const catalogue = new Catalogue(files)
  const tasks = new CloudTasks(cloud, files, catalogue)
  registerOffline(cloud, files, catalogue, tasks)
  registerTaskLists(cloud, catalogue, tasks)
  registerWebSearch(cloud, files, catalogue)
  registerBookmarks(cloud)
  registerHandovers(cloud, files)
  cloud.onSeed(seed => {
    if (seed === 'default') sampleTasks(files, catalogue, tasks)
  })
}

/** Files that a web page of the drive hands to the client by a link. */
function registerHandovers(cloud: Cloud, files: Files): void {
  const { db } = cloud
  db.migrate('handovers', [
    'CREATE TABLE handovers (id TEXT PRIMARY KEY, uid TEXT NOT NULL, fids TEXT NOT NULL) WITHOUT ROWID',
  ])
  cloud.control('POST /handovers', ({ body }) => {
    const [id, uid, fids] = [newId(), textField(body, 'uid'), listField(body, 'fids')]
    for (const fid of fids) files.tree.need(uid, fid)
    db.run('INSERT INTO handovers VALUES (?, ?, ?)', id, uid, JSON.stringify(fids))
    return { id }
  })
  cloud.gateway('GET /api/deeplink/fetch', ({ uid, query }) => {
    const row = db.get<{ fids: string }>(
      'SELECT fids FROM handovers WHERE id = ? AND uid = ?',
      textField(query, 'id'),
      uid,
    )
    if (!row) throw new Refusal(14004, '链接已失效')
    return { data: { list: JSON.parse(row.fids) } }
  })
}
