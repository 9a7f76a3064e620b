import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import { GIB } from '../core/users.ts'
import type { Benefits } from './benefits.ts'

const UPLOAD_ACTIVITY = 'pc_upload_distribute'
const LOGIN_AWARD = { capacity: 20 * GIB, days: 30 }

interface Right {
  /** `assets_id` of the activity that shows the award. */
  sid: string
  act_id: string
  product_id: string
}

/** Space as a thank-you: for signing in, for uploading, for turning on the backup. */
export function registerAwards(cloud: Cloud, benefits: Benefits): void {
  registerRights(cloud, benefits)
  registerUploadActivity(cloud, benefits)

  // The encrypted body proves that one of our clients has sent the request. The query contains the same values in plain
  // text.
  cloud.drive('POST /1/clouddrive/distribute/act/pc/login/take', ({ uid, query, bytes }) => {
    const claim = cloud.cipher.decrypt(bytes.toString('latin1').replaceAll('"', ''))
    if (claim === undefined || query['kps'] !== uid || !saysTheSame(claim, query)) {
      throw new Refusal(14007, 'the claim is not valid')
    }
    const given = benefits.give(uid, 'login', LOGIN_AWARD.capacity, LOGIN_AWARD.days)
    const distribute_detail = given
      ? [{ title: '新用户福利', func_detail: { extend_capacity: given.capacity }, expired_at: given.etime }]
      : []
    return { data: { take_result: given !== undefined, distribute_detail } }
  })
}

function saysTheSame(claim: string, query: Record<string, string>): boolean {
  try {
    const { kps, tm, exp } = JSON.parse(claim)
    return [kps, tm, exp ?? ''].map(String).join() === [query['kps'], query['tm'], query['exp'] ?? ''].join()
  } catch {
    return false
  }
}

function registerRights(cloud: Cloud, benefits: Benefits): void {
  const rights = cloud.settings.define('activity_rights', [
    { sid: 'backup-space', act_id: 'pc_backup', product_id: 'backup-space-30' },
  ] as Right[])
  const capacity = cloud.settings.define('activity_right_capacity', 100 * GIB)
  const days = cloud.settings.define('activity_right_days', 30)
  const sourceOf = (record: Record<string, unknown>): string => {
    const [act_id, product_id] = [textField(record, 'act_id'), textField(record, 'product_id')]
    if (!rights().some(right => right.act_id === act_id && right.product_id === product_id)) {
      throw new Refusal(14007, 'no such right')
    }
    return `right ${act_id} ${product_id}`
  }

  cloud.drive('GET /1/clouddrive/activ/right/list', ({ uid, query }) => {
    benefits.settle(uid)
    const open = rights().filter(({ act_id }) => !query['act_id'] || act_id === query['act_id'])
    const taken = open.map(right => ({ ...right, benefit: benefits.find(uid, sourceOf({ ...right })) }))
    const received = taken.find(({ benefit }) => benefit?.ended === 0) ?? taken.find(({ benefit }) => benefit)
    return {
      data: taken
        .filter(({ benefit }) => !benefit)
        .map(({ sid, act_id, product_id }) => ({ sid, act_id, product_id })),
      metadata: received?.benefit
        ? {
            receive: {
              pid: received.product_id,
              act_id: received.act_id,
              stime: received.benefit.stime,
              etime: received.benefit.etime,
              recovery: received.benefit.ended,
            },
          }
        : {},
    }
  })

  cloud.drive('POST /1/clouddrive/activ/right/receive', ({ uid, body }) => {
    const source = sourceOf(body)
    // A client that lost the answer asks again, and gets the same award.
    const benefit = benefits.give(uid, source, capacity(), days()) ?? benefits.find(uid, source)!
    if (benefit.ended) throw new Refusal(14007, 'this right was taken back')
    const { stime, etime } = benefit
    return { data: { stime, etime, pid: body['product_id'], act_id: body['act_id'] } }
  })

  cloud.drive('POST /1/clouddrive/activ/right/recovery', ({ uid, body }) => {
    if (!benefits.takeBack(uid, sourceOf(body))) throw new Refusal(14007, 'this right was never received')
    return { data: { recovery: 1 } }
  })
}

/**
 * A promotion that gives more space to users who upload enough files. It counts only files that were uploaded after the
 * user first saw the promotion.
 */
function registerUploadActivity(cloud: Cloud, benefits: Benefits): void {
  const wanted = cloud.settings.define('upload_activity_files', 10)
  const capacity = cloud.settings.define('upload_activity_capacity', 50 * GIB)
  const days = cloud.settings.define('upload_activity_days', 30)
  cloud.db.migrate('upload-activity', [
    'CREATE TABLE upload_activity (uid TEXT PRIMARY KEY, begin_tm INTEGER NOT NULL) WITHOUT ROWID',
  ])
  const checkActivity = (record: Record<string, unknown>): void => {
    if (textField(record, 'act_id') !== UPLOAD_ACTIVITY) throw new Refusal(14007, 'no such activity')
  }

  const progress = (uid: string) => {
    cloud.db.run('INSERT OR IGNORE INTO upload_activity VALUES (?, ?)', uid, cloud.now())
    const { begin_tm } = cloud.db.get<{ begin_tm: number }>(
      'SELECT * FROM upload_activity WHERE uid = ?',
      uid,
    )!
    const { uploads } = cloud.db.get<{ uploads: number }>(
      "SELECT count(*) AS uploads FROM files WHERE uid = ? AND file_source = 'UPLOAD' AND created_at >= ?",
      uid,
      begin_tm,
    )!
    const finish_val = Math.min(uploads, wanted())
    return { begin_tm, finish_val, done: finish_val === wanted() }
  }

  cloud.drive('GET /1/clouddrive/distribute/pc/upload/act/detail', ({ uid, query }) => {
    checkActivity(query)
    const { begin_tm, finish_val, done } = progress(uid)
    return {
      data: {
        target_user: true,
        begin_tm,
        end_tm: -1,
        distribute_status: benefits.find(uid, UPLOAD_ACTIVITY) ? 1 : 0,
        distribute_list: [{ func_detail: { extend_capacity: capacity() }, product_last: days() }],
        task_list: [
          { title: `上传${wanted()}个文件`, target_val: wanted(), finish_val, task_status: done ? 1 : 0 },
        ],
      },
    }
  })

  cloud.drive('POST /1/clouddrive/distribute/pc/upload/act/take', ({ uid, body }) => {
    checkActivity(body)
    if (!progress(uid).done) throw new Refusal(14007, 'the task is not done yet')
    const given = benefits.give(uid, UPLOAD_ACTIVITY, capacity(), days())
    if (!given) throw new Refusal(14007, 'this award was taken before')
    return {
      data: {
        main_title: '上传奖励',
        list: [{ func_detail: { extend_capacity: given.capacity }, expired_at: given.etime }],
      },
    }
  })
}
