import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { type Caller, startTestCloud, type TestCloud } from '../testing.ts'
import { Uploader } from '../transfers/testing.ts'

const WORK = '/home/ann/work'
const MODEL = '来自：ann-pc 电脑备份'

let cloud: TestCloud
let ann: Caller & { uid: string }
beforeAll(async () => {
  cloud = await startTestCloud()
})
beforeEach(() => {
  ann = cloud.signIn()
})
afterAll(() => cloud.close())

const setting = async (caller: Caller, jorv = '') =>
  (await caller.get('/1/clouddrive/pc/backup/setting', jorv ? { jorv } : {})).body.data

function change(path: string, backup_type = 'FILE_DIR', more: object = {}, action = '') {
  const content = {
    backup_type,
    switch_status: 1,
    backup_dirs: [path],
    battery_limit: 20,
    wifi_only: true,
    ext: { [path]: { fullPath: path } },
    ...more,
  }
  return {
    url: `/1/clouddrive/pc/backup/setting${action}`,
    body: { device_model: MODEL, backup_content: [content] },
  }
}
async function add(caller: Caller, ...wish: Parameters<typeof change>) {
  const { url, body } = change(...wish)
  return (await caller.post(url, body)).body.data
}
const remove = (caller: Caller, path: string) => add(caller, path, 'FILE_DIR', {}, '/delete')

const FILE = { name: 'a.txt', local_dir_path: 'sub', updated_at: 1_700_000_000_123, size: 5 }
async function judge(caller: Caller, backup_id: string, change: object = {}, dir_path = WORK) {
  const body = { backup_type: 'FILE_DIR', backup_id, dir_path, pfid: 'old', files: [{ ...FILE, ...change }] }
  return (await caller.post('/1/clouddrive/pc/backup/judge', body)).body
}

async function backUp(caller: Caller, backup_id: string, bytes: string, updated_at: number): Promise<string> {
  const { data } = await judge(caller, backup_id, { updated_at, size: bytes.length })
  const [{ backup_record_id, fid }] = data.files
  return new Uploader(caller).small(FILE.name, Buffer.from(bytes), {
    pdir_fid: data.pfid,
    dir_name: FILE.local_dir_path,
    same_path_reuse: true,
    l_updated_at: updated_at,
    backup_record_id,
    ...(fid && { edit_model: 1, origin_fid: fid }),
  })
}

it('keeps the backup folders of each device, with their paths as they were sent', async () => {
  expect(await setting(ann)).toEqual({ backup_id: '', root_fid: '', file_sum: 0, backup_content: [] })
  const odd = "/home/ann/a&#39;b'c"
  await add(ann, WORK)
  const data = await add(ann, odd, 'FILE_DIR', {
    ext: { [WORK]: { fullPath: WORK }, [odd]: { fullPath: 'x' } },
  })
  const [content] = data.backup_content
  expect(content).toMatchObject({
    backup_type: 'FILE_DIR',
    backup_dirs: [WORK, odd],
    ext: { [WORK]: { fullPath: WORK }, [odd]: { fullPath: 'x' } },
  })
  const { tree } = cloud.files
  expect(tree.need(ann.uid, data.root_fid)).toMatchObject({
    file_name: MODEL,
    pdir_fid: '0',
    file_source: 'BACKUP',
  })
  expect(tree.need(ann.uid, content.dir_fid_map[WORK])).toMatchObject({
    file_name: 'work',
    pdir_fid: data.root_fid,
  })
  expect(await setting(ann)).toEqual(data)
  expect((await setting(ann, cloud.cloud.cipher.encrypt('other-device'))).backup_content).toEqual([])
})

it('folders with the same name get different cloud folders, and a folder that is added again gets its old cloud folder', async () => {
  const first = (await add(ann, WORK)).backup_content[0].dir_fid_map[WORK]
  const second = (await add(ann, '/mnt/work')).backup_content[0].dir_fid_map['/mnt/work']
  expect(cloud.files.tree.need(ann.uid, second).file_name).toBe('work(1)')
  const [content] = (await remove(ann, WORK)).backup_content
  expect(content).toMatchObject({ backup_dirs: ['/mnt/work'], dir_fid_map: { '/mnt/work': second } })
  expect((await remove(ann, '/mnt/work')).backup_content).toEqual([])
  expect((await add(ann, WORK)).backup_content[0].dir_fid_map).toEqual({ [WORK]: first })
})

it('continues the backup of the desktop in the same cloud folder after the desktop has moved to another path on the computer', async () => {
  const [old] = (await add(ann, '/home/ann/Desktop', 'DESKTOP')).backup_content
  const [moved] = (await add(ann, '/mnt/Desktop', 'DESKTOP')).backup_content
  expect(moved.dir_fid_map).toEqual({ '/mnt/Desktop': old.dir_fid_map['/home/ann/Desktop'] })
  expect(cloud.files.tree.need(ann.uid, moved.dir_fid_map['/mnt/Desktop']).file_name).toBe('来自：电脑桌面')
  expect((await ann.get('/1/clouddrive/user/insight')).body.data).toMatchObject({
    backup_status: 'ON',
    backup_desktop: 1,
    backup_dir: 0,
  })
})

it('keeps separate desktop backups for two computers with the same name', async () => {
  const other = cloud.signIn({ uid: ann.uid })
  // From now on this login belongs to another device.
  await setting(other, cloud.cloud.cipher.encrypt('other-device'))
  const desktop = async (caller: Caller) => {
    const { backup_id, root_fid, backup_content } = await add(caller, '/home/ann/Desktop', 'DESKTOP')
    return { backup_id, root_fid, pfid: backup_content[0].dir_fid_map['/home/ann/Desktop'] }
  }
  const [one, two] = [await desktop(ann), await desktop(other)]
  expect(two.backup_id).not.toBe(one.backup_id)
  expect(two.pfid).not.toBe(one.pfid)
  expect(cloud.files.tree.need(ann.uid, two.pfid)).toMatchObject({
    pdir_fid: one.root_fid,
    file_name: '来自：电脑桌面(1)',
  })
})

it('does not request an unchanged file again, and stores a changed file as a new version', async () => {
  const { backup_id } = await add(ann, WORK)
  const fid = await backUp(ann, backup_id, 'hello', FILE.updated_at)
  await cloud.restart()
  expect((await judge(ann, backup_id)).data.files[0]).toMatchObject({ backup_status: 1, fid })
  expect((await judge(ann, backup_id, { size: 6 })).data.files[0]).toMatchObject({ backup_status: 0, fid })
  expect(await backUp(ann, backup_id, 'changed', FILE.updated_at + 1)).toBe(fid)
  expect(cloud.files.tree.need(ann.uid, fid)).toMatchObject({ version: 2, size: 7, file_source: 'BACKUP' })
  expect((await judge(ann, backup_id)).data.files[0].backup_status).toBe(0)
  expect((await setting(ann)).file_sum).toBe(7)
})

it('creates deleted cloud folders again, and asks the client for their files again', async () => {
  const { backup_id, root_fid } = await add(ann, WORK)
  await backUp(ann, backup_id, 'hello', FILE.updated_at)
  cloud.files.recycled.add(ann.uid, [root_fid])
  expect((await setting(ann)).file_sum).toBe(0)
  const { pfid, rfid, files } = (await judge(ann, backup_id)).data
  expect(files[0]).toMatchObject({ backup_status: 0, fid: '' })
  expect(cloud.files.tree.need(ann.uid, pfid).pdir_fid).toBe(rfid)
  expect(await setting(ann)).toMatchObject({
    root_fid: rfid,
    backup_content: [{ dir_fid_map: { [WORK]: pfid } }],
  })
})

it('keeps the latest state of a backup, even when states arrive in the wrong order', async () => {
  const { backup_id } = await add(ann, WORK)
  const sync = (start_at: number, backup_status: number) =>
    ann.post('/1/clouddrive/backup/task/sync', {
      backup_id,
      backup_type: 'FILE_DIR',
      start_at,
      backup_status,
    })
  for (const [at, status] of [
    [2, 1],
    [2, 4],
    [1, 3],
  ] as const)
    expect((await sync(at, status)).status).toBe(200)
  const states = cloud.cloud.db.all(
    'SELECT start_at, status FROM backup_states WHERE backup_id = ?',
    backup_id,
  )
  expect(states).toEqual([{ start_at: 2, status: 4 }])
  expect((await sync(3, 9)).status).toBe(400)
})

it('refuses invalid backups and those of other users', async () => {
  const guest = cloud.signIn({ is_real_name: false })
  const { url, body } = change(WORK)
  expect((await guest.post(url, body)).body.code).toBe(32011)
  for (const faulty of [change(WORK, 'PHOTOS').body, change('').body, { device_model: MODEL }]) {
    expect((await ann.post(url, faulty)).body.code).toBe(14007)
  }
  const { backup_id } = await add(ann, WORK)
  expect((await judge(ann, backup_id, {}, '/home/ann/other')).code).toBe(14013)
  expect((await judge(cloud.signIn(), backup_id)).code).toBe(14013)
  const nothing = { backup_type: 'FILE_DIR', backup_id, dir_path: WORK, files: [null] }
  expect((await ann.post('/1/clouddrive/pc/backup/judge', nothing)).body.code).toBe(14007)
})
