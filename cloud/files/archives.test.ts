import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { type ZipContent, zip } from '../samples/documents.ts'
import { startTestCloud, type TestCloud } from '../testing.ts'

const ARCHIVE = '/1/clouddrive/archive'
let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.close())

async function withArchive(content: ZipContent | Buffer, password = '', account = {}) {
  const user = cloud.signIn(account)
  const bytes = Buffer.isBuffer(content) ? content : await zip(content, { password })
  const row = cloud.files.tree.addFile(user.uid, {
    pdir_fid: '0',
    file_name: 'box.zip',
    content: cloud.files.contents.add(bytes),
  })
  const look = async (body: object) =>
    (await user.post(`${ARCHIVE}/preview_tree`, { fid: row.fid, ...body })).body
  const unpack = async (body: object) =>
    (await user.post(`${ARCHIVE}/unarchive`, { fid: row.fid, ...body })).body
  const end = async (task_id: string) =>
    vi.waitFor(async () => {
      const { data } = (await user.get('/1/clouddrive/task', { task_id, retry_index: 0 })).body
      expect(data.status).toBeGreaterThan(1)
      return data
    })
  const paths = () =>
    cloud.files.tree
      .children(user.uid, '0')
      .flatMap(({ fid }) => cloud.files.tree.subtree(user.uid, fid))
      .map(({ dir, file_name, size }) => `${dir && `${dir}/`}${file_name} ${size}`)
      .sort()
  return { user, look, unpack, end, paths, fid: row.fid }
}

const CONTENT = {
  'a/one.txt': '1',
  'a/b/two.txt': '22',
  'empty/': '',
  '../../up.txt': '333',
  'top.txt': '4444',
}

it('an archive that claims to have a huge list of files is refused, not read into memory', async () => {
  const bytes = Buffer.alloc(65 * 1024 * 1024)
  bytes.write('PK')
  const end = bytes.length - 22
  bytes.writeUInt32LE(0x06054b50, end)
  bytes.writeUInt16LE(1, end + 8)
  bytes.writeUInt16LE(1, end + 10)
  bytes.writeUInt32LE(end, end + 12)
  expect((await (await withArchive(bytes)).look({})).code).toBe(26104)
})

it('an archive whose paths have too many folders is refused', async () => {
  const deep = (folders: number, name: string) => `${name}/${'a/'.repeat(folders)}file`
  const many = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [deep(1000, String(at)), '1']))
  expect((await (await withArchive(many)).look({})).code).toBe(26104)
  expect((await (await withArchive({ [deep(30_000, 'one')]: '1' })).look({})).code).toBe(26104)
})

describe('archives in the drive', () => {
  it('the files in an archive are listed folder by folder, and page by page', async () => {
    const { look } = await withArchive(CONTENT)
    const top = await look({ path_no: 0, _page: 1, _size: 3 })
    expect(top.data.file_list.map((entry: any) => [entry.file_name, entry.is_folder, entry.size])).toEqual([
      ['a', true, 0],
      ['empty', true, 0],
      ['up.txt', false, 3],
    ])
    expect(top.metadata).toMatchObject({ _count: 3, _size: 3 })
    const rest = await look({ path_no: 0, _page: 2, _size: 3 })
    expect(rest.data.file_list).toMatchObject([{ file_name: 'top.txt', category: 4 }])
    const inside = await look({ path_no: top.data.file_list[0].path_no })
    expect(inside.data.file_list.map((entry: any) => entry.file_name)).toEqual(['one.txt', 'b'])
  })

  it('remembers the password of an archive after the user has entered the right one', async () => {
    const { look, unpack, end, paths } = await withArchive(CONTENT, '1234')
    expect((await look({ pwd: '' })).code).toBe(27001)
    expect((await look({ pwd: 'wrong' })).code).toBe(27002)
    expect((await unpack({ pwd: '' })).code).toBe(27001)
    expect((await look({ pwd: '1234' })).code).toBe(0)
    expect((await look({ path_no: 1 })).data.file_list).toHaveLength(2)
    await end((await unpack({})).data.task_id)
    expect(paths()).toContain('来自：云解压/box/a/b/two.txt 2')
  })

  it('archives lose no file when two files would get the same path in the drive', async () => {
    const { unpack, end, paths } = await withArchive({
      'a/one.txt': '1',
      '../a/one.txt': '22',
      a: '333',
      [`${'l'.repeat(250)}1.txt`]: '4444',
      [`${'l'.repeat(250)}2.txt`]: '55555',
    })
    await end((await unpack({})).data.task_id)
    const sizes = paths().map(path => Number(path.split(' ').at(-1)))
    expect(sizes.filter(size => size > 0 && size < 9).sort()).toEqual([1, 2, 3, 4, 5])
    expect(paths()).toContain('来自：云解压/box/a/one(1).txt 2')
  })

  it('unpacks a whole archive into a new folder, or chosen entries into an existing folder without replacing files there', async () => {
    const { user, look, unpack, end, paths } = await withArchive(CONTENT)
    const started = await unpack({ select_mode: 0, conflict_mode: 3 })
    const whole = await end(started.data.task_id)
    expect(whole).toMatchObject({ status: 2, finish: true, progress: 1000 })
    expect(whole.unarchive_result.list).toMatchObject([{ file_name: 'box', include_items: 4 }])
    const chosen = (await look({})).data.file_list.filter((entry: any) =>
      ['a', 'top.txt'].includes(entry.file_name),
    )
    for (const _ of [1, 2]) {
      const path_no_list = chosen.map((entry: any) => entry.path_no)
      await end((await unpack({ select_mode: 2, path_no_list, to_pdir_fid: '0' })).data.task_id)
    }
    expect(paths().filter(path => !path.startsWith('box.zip'))).toEqual([
      'a 0',
      'a(1) 0',
      'a(1)/b 0',
      'a(1)/b/two.txt 2',
      'a(1)/one.txt 1',
      'a/b 0',
      'a/b/two.txt 2',
      'a/one.txt 1',
      'top(1).txt 4',
      'top.txt 4',
      '来自：云解压 0',
      '来自：云解压/box 0',
      '来自：云解压/box/a 0',
      '来自：云解压/box/a/b 0',
      '来自：云解压/box/a/b/two.txt 2',
      '来自：云解压/box/a/one.txt 1',
      '来自：云解压/box/empty 0',
      '来自：云解压/box/top.txt 4',
      '来自：云解压/box/up.txt 3',
    ])
    expect((await user.get(`${ARCHIVE}/right_times`)).body.data).toEqual({
      base_enough: false,
      extend_left: 0,
    })
    expect((await unpack({})).code).toBe(32020)
  })

  it('archives leave no files behind when they are damaged', async () => {
    const bytes = await zip({ 'good.txt': 'fine', 'bad.txt': 'long text '.repeat(500) })
    const at = bytes.indexOf('bad.txt') + 40
    bytes.fill(0x55, at, at + 10)
    const { look, unpack, end, paths } = await withArchive(bytes)
    expect((await look({})).data.file_list).toHaveLength(2)
    expect(await end((await unpack({})).data.task_id)).toMatchObject({
      status: 3,
      code: 26101,
      finish: false,
    })
    expect(paths()).toHaveLength(1)
    expect(readdirSync(join(cloud.dataDir, 'cloud/contents/drafts'))).toEqual([])
  })

  it('archives can be unpacked again after a failure, but need their password again after a restart', async () => {
    const { user, unpack, end, paths } = await withArchive(CONTENT, '1234')
    await cloud.steer.post('/tasks', { kind: 'unarchive', polls: 0, end: 'fail' })
    const { task_id } = (await unpack({ pwd: '1234' })).data
    expect((await end(task_id)).status).toBe(3)
    await cloud.restart()
    const retry = async (pwd: string) =>
      (await user.post('/1/clouddrive/task/status', { task_ids: [task_id], op_type: 1, extra: { pwd } })).body
    expect((await retry('')).code).toBe(27001)
    expect((await retry('1234')).data.list).toEqual([{ task_id, status: 1 }])
    expect((await end(task_id)).status).toBe(2)
    expect(paths()).toContain('来自：云解压/box/a/b/two.txt 2')
  })

  it('unpacking fails with the code for a full drive when the drive has filled up since the request', async () => {
    const { user, unpack } = await withArchive(CONTENT)
    await cloud.steer.post('/tasks', { kind: 'unarchive', polls: 0, end: 'finish' })
    const { task_id } = (await unpack({})).data
    await cloud.steer.post(`/accounts/${user.uid}`, { total_capacity: 0 })
    await vi.waitFor(async () => {
      const { body } = await user.get('/1/clouddrive/task', { task_id, retry_index: 0 })
      expect(body).toMatchObject({ code: 32003, data: { status: 3 } })
    })
  })

  it.each([
    { why: 'of another format', bytes: Buffer.from('Rar!\x1a\x07 and more'), code: 26103 },
    { why: 'incomplete', bytes: Buffer.from('PK\x03\x04 and nothing'), code: 26101 },
  ])('archives are refused when they are $why', async ({ bytes, code }) => {
    const { look, unpack } = await withArchive(bytes)
    expect([(await look({})).code, (await unpack({})).code]).toEqual([code, code])
  })

  it('archives are refused when the drive has too little room', async () => {
    const { unpack } = await withArchive({ 'big.txt': 'x'.repeat(100_000) }, '', { total_capacity: 50_000 })
    expect((await unpack({})).code).toBe(32003)
  })
})
