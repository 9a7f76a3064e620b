import type { Cloud } from '../core/cloud.ts'
import type { Files } from '../files/index.ts'
import { type Share, ShareStatus, type Shares, type ShareWish } from './shares.ts'

const DAY = 86_400_000

/**
 * Shares in every possible state: the first account's own shares, and shares of a friend that this account can open.
 */
export function sampleShares(cloud: Cloud, files: Files, shares: Shares): void {
  const { db, users } = cloud
  const now = cloud.now()
  const make = (
    uid: string,
    paths: string[],
    wish: Omit<ShareWish, 'fids'> = {},
    state: Partial<Share> = {},
  ) => {
    const fids = paths.map(path => files.tree.byPath(uid, path)!.fid)
    const { share_id } = shares.create(users.find(uid)!, { ...wish, fids })
    for (const [field, value] of Object.entries(state))
      db.run(`UPDATE shares SET ${field} = ? WHERE share_id = ?`, value, share_id)
  }
  const ago = (days: number) => ({ created_at: now - days * DAY, updated_at: now - days * DAY })

  db.transaction(() => {
    const trips = '旅行照片/'
    make('1001', [`${trips}2019 千岛湖`], {}, { ...ago(60), status: ShareStatus.stopped })
    make('1001', [`${trips}2020 长白山`], { expired_type: 3 }, { ...ago(40), expired_at: now - 33 * DAY })
    make('1001', ['学习/小诗.txt'], { dl_limit: 5 }, { ...ago(21), download_pv: 5 })
    make('1001', ['压缩包/小说手稿.zip'], {}, { ...ago(15), audit_status: 2 })
    make('1001', ['工作/简历.docx'], { passcode: 'k7Hw', expired_type: 4 }, ago(6))
    make('1001', [`${trips}2021 喀纳斯之秋`], { dl_limit: 50 }, { ...ago(2), download_pv: 3 })

    const friend = '1002'
    const album = files.tree
      .children(friend, files.tree.byPath(friend, '摄影集')!.fid)
      .flatMap(folder => files.tree.children(friend, folder.fid))
      .map(photo =>
        files.tree
          .fullPath(photo)
          .map(({ file_name }) => file_name)
          .concat(photo.file_name),
      )
    make(
      friend,
      album.map(steps => steps.join('/')),
      { title: '湖光摄影精选' },
      ago(9),
    )
    make(friend, ['分享资料/一层'], { title: '藏得很深的说明' }, ago(8))
    make(friend, ['分享资料/音乐'], { passcode: 'hu28', expired_type: 7 }, ago(5))
    files.tree.addFile(friend, {
      pdir_fid: files.tree.byPath(friend, '分享资料/文档')!.fid,
      file_name: '无法展示的文件.txt',
      content: files.contents.add('看不到的内容\n'),
      risk_type: 3,
    })
    make(friend, ['分享资料/文档'], { title: '生活文档' }, ago(3))
    make(friend, ['摄影集'], { title: '已删除的分享' }, { ...ago(12), status: ShareStatus.deleted })
  })
}
