import type { Cloud } from '../core/cloud.ts'
import { listField, numberField, textField } from '../core/fields.ts'
import type { Catalogue } from './catalogue.ts'
import { type CloudTask, type CloudTasks, TASK_TYPE } from './cloud-tasks.ts'

/** The lists of a user's cloud tasks, and the operations on them. */
export function registerTaskLists(cloud: Cloud, catalogue: Catalogue, tasks: CloudTasks): void {
  const { db } = cloud

  cloud.drive('POST /1/clouddrive/offline/save_to/progress', ({ uid, body }) => ({
    data: { list: listField(body, 'task_ids').map(id => tasks.read(uid, id)) },
    metadata: { tq_gap: 1000 },
  }))

  cloud.drive('GET /1/clouddrive/task/count', ({ uid, query }) => {
    const rows = db.all<{ status: number; number: number }>(
      `SELECT status, count(*) AS number FROM cloud_tasks
       WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)} GROUP BY status`,
      uid,
    )
    return { data: { count: Object.fromEntries(rows.map(({ status, number }) => [status, number])) } }
  })

  cloud.drive('GET /1/clouddrive/task/current/list', ({ uid, query }) => {
    const rows = db.all<CloudTask>(
      `SELECT * FROM cloud_tasks WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)}
       ORDER BY created_at DESC, task_id DESC LIMIT ?`,
      uid,
      Math.min(10_000, Math.max(1, Math.trunc(numberField(query, '_size', 20)))),
    )
    return { data: { list: rows.map(({ task_id }) => tasks.read(uid, task_id)) }, metadata: { tq_gap: 5000 } }
  })

  cloud.drive('POST /1/clouddrive/task/delete/all', ({ uid, query }) => {
    const rows = db.all<CloudTask>(
      `SELECT * FROM cloud_tasks WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)}`,
      uid,
    )
    for (const task of rows) tasks.delete(task)
    return {}
  })

  cloud.drive(
    'POST /1/clouddrive/task/status',
    async ({ uid, body }) => {
      const isRetry = numberField(body, 'op_type', 1) === 1
      const list = listField(body, 'task_ids').map(task_id => ({ task_id, status: 0 }))
      // Clients also use this request to retry or cancel the unpacking of an archive.
      for (const item of list) {
        if (tasks.find(uid, item.task_id)) continue
        item.status = isRetry
          ? await cloud.tasks.retry(uid, item.task_id, body['extra'] ?? {})
          : cloud.tasks.drop(uid, item.task_id)
      }
      db.transaction(() => {
        for (const item of list) {
          const task = tasks.find(uid, item.task_id)
          if (!task) continue
          if (isRetry) tasks.retry(task)
          else tasks.delete(task)
          item.status = tasks.find(uid, item.task_id)!.status
        }
      })
      return { data: { list } }
    },
    { waits: true },
  )

  cloud.control('GET /links', () => catalogue.links())
  cloud.control('GET /cloud-tasks', ({ query }) =>
    db.all(`SELECT * FROM cloud_tasks WHERE uid = ? ORDER BY created_at DESC`, textField(query, 'uid')),
  )
}

/**
 * Returns an SQL condition that selects tasks by the parameter `status` of a request, such as "0,1". Values that aren't
 * a single digit are ignored.
 */
function isListed(query: Record<string, string>): string {
  const statuses = (query['status'] ?? '0,1,2,3,4').split(',').filter(status => /^\d$/.test(status))
  const types = (query['task_type'] || String(TASK_TYPE)).split(',')
  return types.includes(String(TASK_TYPE)) ? `status IN (${statuses.join()})` : 'FALSE'
}
