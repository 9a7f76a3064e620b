import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, numberField, textField } from '../core/fields.ts'
import { ROOT } from './file-row.ts'
import type { Files } from './files.ts'
import { kindOf } from './kinds.ts'

function chosen(body: Record<string, any>): string[] {
  const excluded = new Set(listField(body, 'exclude_fids', []))
  return listField(body, 'filelist').filter(fid => !excluded.has(fid))
}

export function registerChanging(cloud: Cloud, files: Files): void {
  const { db } = cloud
  const { tree } = files

  cloud.drive('POST /1/clouddrive/file', ({ uid, body }) => {
    const pdir = textField(body, 'pdir_fid', ROOT)
    const path = textField(body, 'dir_path', '')
    // A request with a path creates all folders of this path, and needs no name.
    if (path !== '') return { data: { fid: tree.ensureFolder(uid, pdir, path) } }
    return { data: { fid: tree.createFolder(uid, pdir, textField(body, 'file_name')).fid } }
  })

  cloud.drive('POST /1/clouddrive/file/rename', ({ uid, body }) => ({
    data: files.describe(tree.rename(uid, textField(body, 'fid'), textField(body, 'file_name'))),
  }))

  cloud.drive('POST /1/clouddrive/file/move', ({ uid, body }) =>
    cloud.tasks.start(uid, 'move', () => {
      tree.move(uid, chosen(body), textField(body, 'to_pdir_fid'))
      return {}
    }),
  )

  cloud.drive('POST /1/clouddrive/file/delete', ({ uid, body }) =>
    cloud.tasks.start(uid, 'delete', () => {
      files.recycled.add(uid, chosen(body))
      return {}
    }),
  )

  cloud.drive('GET /1/clouddrive/file/revision/list', ({ uid, query }) => {
    const { fid, file_name, version, size, updated_at, format_type, file_type } = tree.need(
      uid,
      textField(query, 'fid'),
    )
    const older = db.all<{ version: number; size: number; updated_at: number }>(
      'SELECT version, size, updated_at FROM revisions WHERE fid = ? ORDER BY version DESC LIMIT 99',
      fid,
    )
    return {
      data: [{ version, size, updated_at }, ...older].map(revision => ({
        id: `${fid}v${revision.version}`,
        fid,
        ...revision,
        cur_version: version,
        file_name,
        format_type: format_type || kindOf(file_name).format_type,
        file_type,
      })),
    }
  })

  cloud.drive('POST /1/clouddrive/file/revision/revert', ({ uid, body }) => {
    const row = tree.need(uid, textField(body, 'fid'))
    const version = numberField(body, 'version')
    const old = db.get<{ content: string }>(
      'SELECT content FROM revisions WHERE fid = ? AND version = ?',
      row.fid,
      version,
    )
    if (!old && version !== row.version) throw new Refusal(21001, 'no such version')
    const now = old ? tree.addVersion(uid, row.fid, files.contents.get(old.content)!) : row
    return {
      data: { size: now.size, pdir_fid: now.pdir_fid, file_name: now.file_name, updated_at: now.updated_at },
    }
  })
}
