import { startTestCloud } from '../../cloud/testing.ts'
import { median } from '../support/median.ts'

const ROUNDS = 60
const [FEW, MANY] = [1000, 100_000]
const FIRST_PAGE_GOAL_MS = 20

/** Compares how fast the cloud answers the same requests for a small and for a large drive. */
export async function bench(): Promise<void> {
  const cloud = await startTestCloud()
  try {
    const drives = [FEW, MANY].map(size => fill(cloud, size))
    const calls: Record<string, (drive: Drive, round: number) => Promise<{ status: number }>> = {
      'list a folder': ({ user, fid }) =>
        user.get('/1/clouddrive/file/sort', {
          pdir_fid: fid,
          _size: 100,
          _fetch_total: 1,
          _sort: 'file_type:asc,updated_at:desc',
        }),
      'list the root': ({ user }) =>
        user.get('/1/clouddrive/file/sort', { pdir_fid: 0, _size: 100, _fetch_total: 1 }),
      'pictures by date': ({ user }) =>
        user.get('/1/clouddrive/file/general_search', {
          cat: 'image',
          _size: 100,
          _fetch_total: 1,
          _sort: 'file_type:asc,l_created_at:desc',
        }),
      'pictures of a source': ({ user }) =>
        user.get('/1/clouddrive/file/general_search', {
          cat: 'image',
          source: 'wx',
          _size: 100,
          _fetch_total: 1,
          _sort: 'file_type:asc,l_created_at:desc',
        }),
      'documents by name': ({ user }) =>
        user.get('/1/clouddrive/file/category', {
          cat: 'document',
          _size: 100,
          _fetch_total: 1,
          _sort: 'file_type:asc,file_name:asc',
        }),
      'search a name': ({ user }, round) =>
        user.get('/2/clouddrive/file/search', {
          q: `湖边 ${round * 2} .txt`,
          _size: 100,
          _fetch_total: 1,
          _is_hl: 1,
        }),
      'search what is in every name': ({ user }) =>
        user.get('/2/clouddrive/file/search', { q: '湖边', _size: 100, _fetch_total: 1, _is_hl: 1 }),
      'neighbours of a picture': ({ user, picture }) =>
        user.get('/1/clouddrive/file/advanced_preview', {
          cur_fid: picture,
          cat: 'image',
          _sort: 'l_created_at:desc',
          _size: 15,
          direction: 'after',
        }),
      'recent records': ({ user }) => user.get('/1/clouddrive/behavior/recent/list', { item_size: 100 }),
      'make a folder': ({ user, fid }, round) =>
        user.post('/1/clouddrive/file', { pdir_fid: fid, file_name: `新 ${round}`, dir_path: '' }),
      rename: ({ user, picture }, round) =>
        user.post('/1/clouddrive/file/rename', { fid: picture, file_name: `改名 ${round}.jpg` }),
      'move, delete': async ({ user, fid, fids }, round) => {
        await user.post('/1/clouddrive/file/move', { filelist: [fids[round]], to_pdir_fid: fid })
        return user.post('/1/clouddrive/file/delete', { filelist: [fids[round]] })
      },
      'recycle bin': ({ user }) => user.get('/1/clouddrive/file/recycle/list', { _size: 50 }),
    }
    console.log(`Drive calls, median of ${ROUNDS}        ${FEW} files  ${MANY} files`)
    for (const [name, call] of Object.entries(calls)) {
      const times: number[][] = [[], []]
      for (let round = 0; round < ROUNDS; round++) {
        for (const [at, drive] of drives.entries()) {
          const started = performance.now()
          const { status } = await call(drive, round)
          times[at]!.push(performance.now() - started)
          if (status !== 200) throw new Error(`"${name}" answered ${status}`)
        }
      }
      const [few, many] = times.map(median) as [number, number]
      console.log(`${name.padEnd(30)} ${ms(few)}  ${ms(many)}   ${(many / few).toFixed(2)} times (goal: 2)`)
    }
    const { user, large } = drives[1]!
    const pages: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const started = performance.now()
      const sort = ['file_type:asc,updated_at:desc', 'file_type:asc,file_name:asc'][round % 2]!
      await user.get('/1/clouddrive/file/sort', {
        pdir_fid: large,
        _size: 100,
        _fetch_total: 1,
        recent_file_size: 3,
        _sort: sort,
      })
      pages.push(performance.now() - started)
    }
    console.log(`first page of 5000 entries     ${ms(median(pages))}   (goal: ${FIRST_PAGE_GOAL_MS} ms)`)
  } finally {
    await cloud.close()
  }
}

type Drive = ReturnType<typeof fill>

/** Creates a drive whose folders have 500 files each. The large drive also has one folder with 5,000 files. */
function fill(cloud: Awaited<ReturnType<typeof startTestCloud>>, size: number) {
  const user = cloud.signIn()
  const { tree, contents, recent } = cloud.files
  const folders: string[] = []
  const fids: string[] = []
  let picture = ''
  const large = tree.ensureFolder(user.uid, '0', '很大')
  for (let at = 0; at < size; at += 500) {
    cloud.cloud.db.transaction(() => {
      const content = contents.promise('noise:1', 1000)
      const isLarge = size > FEW && at >= size - 5000
      const pdir_fid = isLarge
        ? large
        : tree.ensureFolder(user.uid, '0', `年/${Math.floor(at / 10_000)}/${at}`)
      folders.push(pdir_fid)
      for (let number = at; number < at + 500; number++) {
        const row = tree.addFile(user.uid, {
          pdir_fid,
          file_name: `湖边 ${number} ${number % 2 ? '.jpg' : '.txt'}`,
          content,
          file_source: number % 20 === 1 ? 'WX' : 'UPLOAD',
          l_created_at: 1_600_000_000_000 + number * 1000,
        })
        if (number % 2) picture ||= row.fid
        else if (fids.length < ROUNDS) fids.push(row.fid)
        if (number % 10 === 0) recent.add(user.uid, 'UPLOAD_FILE', [row.fid], {}, () => number * 10)
      }
    })
  }
  return { user, fid: folders[1]!, fids, picture, large }
}

function ms(time: number): string {
  return `${time.toFixed(2)} ms`.padStart(10)
}
