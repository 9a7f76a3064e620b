import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gunzipSync } from 'node:zlib'
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { torrent } from '../samples/documents.ts'
import { startTestCloud, type TestCloud } from '../testing.ts'
import { readTorrent } from './torrent.ts'

let cloud: TestCloud
let caller: ReturnType<TestCloud['signIn']>
let site: Server
let origin: string
let links: Record<string, string>
/** Sends the second half of "/slow.bin", which the server holds back. */
let release: () => void
const visits: { path: string; cookie?: string }[] = []
const SLOW = Buffer.alloc(400_000, 7)

beforeAll(async () => {
  cloud = await startTestCloud()
  caller = cloud.signIn()
  site = createServer((request, response) => {
    const path = request.url!
    visits.push({ path, ...(request.headers.cookie && { cookie: request.headers.cookie }) })
    const to = path === '/loop' ? path : new URL(path, 'http://x').searchParams.get('to')
    if (to) response.writeHead(302, { location: to }).end()
    else if (path === '/named')
      response
        .writeHead(200, { 'content-disposition': "attachment; filename*=UTF-8''%E6%B9%96%2F..%2Fa.txt" })
        .end('named')
    else if (path === '/slow.bin') {
      response.writeHead(200, { 'content-length': SLOW.length }).write(SLOW.subarray(0, SLOW.length / 2))
      release = () => response.end(SLOW.subarray(SLOW.length / 2))
    } else if (path === '/cut.bin') {
      response.writeHead(200, { 'content-length': 100 }).write('half')
      setImmediate(() => response.destroy())
    } else if (path === '/huge.bin')
      response.writeHead(200, { 'content-length': 2 * 1024 ** 3 }).flushHeaders()
    else if (path === '/gone') response.writeHead(404).end()
    else response.end(`content of ${path}`)
  })
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  origin = `http://localhost:${(site.address() as AddressInfo).port}`
  const known = (await cloud.steer.get('/links')).body as { title: string; link: string }[]
  links = Object.fromEntries(known.map(({ title, link }) => [title, link]))
})
afterAll(async () => {
  site.closeAllConnections()
  site.close()
  await cloud.close()
})

type Caller = typeof caller
/** Sends a request with an encrypted body, as clients do. */
const offline = async (path: string, body: object, who: Caller = caller) =>
  (
    await who.send('POST', `/1/clouddrive/offline/${path}?api_ver=2`, {
      body: cloud.cloud.cipher.encrypt(JSON.stringify(body)),
      headers: { 'x-u-content-encoding': 'wg', 'content-type': 'application/json' },
    })
  ).body
const saveLink = (url: string, more: object = {}, who?: Caller) =>
  offline('save_to/parse', { url, title: '', auto_download: true, conflict_mode: 4, ...more }, who)
const look = (source: object, who?: Caller) =>
  offline('download/parse', { auto_download: false, parse_mode: 0, ...source }, who)
const submit = async (url: string, more: object = {}, who: Caller = caller) => {
  const { data } = await look({ url }, who)
  const selected_files = data.files.map((file: any) => file.file_no)
  return offline(
    'download/submit',
    { token: data.token, parse_mode: 0, pdir_fid: '0', selected_files, ...more },
    who,
  )
}
const progress = async (id: string) => (await offline('save_to/progress', { task_ids: [id] })).data.list[0]
const ended = (id: string) =>
  vi.waitFor(async () => {
    const task = await progress(id)
    expect(task.status).toBeGreaterThan(1)
    return task
  })
const contentOf = async (path: string, who: Caller = caller) => {
  const row = cloud.files.tree.byPath(who.uid, path)
  const chunks = row ? await Array.fromAsync(await cloud.files.contents.read(row.content)) : []
  return Buffer.concat(chunks as Buffer[])
}
const list = async (status: string) =>
  (await caller.get('/1/clouddrive/task/current/list', { status, task_type: '5,6', _size: 20 })).body.data
    .list

describe('links to web servers', () => {
  it('the service reports the progress while it saves a file from a web link, and continues after a restart', async () => {
    const { data } = await saveLink(`${origin}/slow.bin`, {
      save_path: '我的文件/下载/大的',
      title: '慢.bin',
    })
    expect(data).toMatchObject({ finished: false, file_info: { file_name: '慢.bin', size: SLOW.length } })
    await vi.waitFor(async () => expect((await progress(data.task_id)).progress).toBe(500))
    expect((await saveLink(`${origin}/slow.bin`)).data.task_id).toBe(data.task_id)
    expect((await saveLink(`${origin}/slow.bin`, { conflict_mode: 1 })).code).toBe(32007)
    expect(await list('0,1,3')).toMatchObject([{ task_id: data.task_id, status: 1, task_title: '慢.bin' }])

    const before = visits.length
    await cloud.restart()
    await vi.waitFor(() => expect(visits.length).toBe(before + 1))
    await vi.waitFor(async () => expect((await progress(data.task_id)).progress).toBe(500))
    release()
    const task = await ended(data.task_id)
    expect(task).toMatchObject({ status: 2, finished: true, progress: 1000, completed_num: 1 })
    expect((await contentOf('/下载/大的/慢.bin')).equals(SLOW)).toBe(true)
    expect(cloud.files.tree.byPath(caller.uid, '/下载/大的/慢.bin')!.fid).toBe(task.fid)
  })

  it('web links use the file name from the server, without characters that a drive forbids', async () => {
    await ended((await saveLink(`${origin}/named`)).data.task_id)
    expect(String(await contentOf('/来自：云收藏/湖_.._a.txt'))).toBe('named')
  })

  it('the service sends the cookies for a web link only to the linked site, and not to another site after a redirect', async () => {
    const other = origin.replace('localhost', '127.0.0.1')
    const { data } = await saveLink(`${origin}/?to=${encodeURIComponent(`${other}/b.txt`)}`, {
      cookie: 'a=secret',
    })
    await ended(data.task_id)
    expect(visits.slice(-2)).toEqual([
      { path: expect.stringContaining('/?to='), cookie: 'a=secret' },
      { path: '/b.txt' },
    ])
    expect(JSON.stringify((await cloud.steer.get('/cloud-tasks', { uid: caller.uid })).body)).not.toContain(
      'secret',
    )
  })

  it.each([
    { why: 'another machine', url: () => 'http://192.168.0.1/a' },
    { why: 'another machine by HTTPS', url: () => 'https://192.168.0.1/a' },
    { why: 'another machine by an IPv6 address', url: () => 'http://[::ffff:192.168.0.1]/a' },
    { why: 'the control port', url: () => cloud.control.address },
    {
      why: 'the control port by another name',
      url: () => cloud.control.address.replace('127.0.0.1', 'a.localhost'),
    },
    { why: 'another machine by a redirect', url: () => `${origin}/?to=http://10.0.0.1/` },
    { why: 'the control port by a redirect', url: () => `${origin}/?to=${cloud.control.address}/` },
    { why: 'a file by a redirect', url: () => `${origin}/?to=file:///etc/passwd` },
  ])('web links never lead the service to $why', async ({ url }) => {
    expect(await saveLink(url())).toMatchObject({
      code: 25005,
      message: 'the service does not reach this address',
    })
  })

  it('if local sites are not allowed, the service does not open web links that lead to other programs on this machine', async () => {
    const strict = await startTestCloud({ localSites: false })
    onTestFinished(() => strict.close())
    const body = { url: `${origin}/named`, title: '', auto_download: true, conflict_mode: 4 }
    const user = strict.signIn()
    const save = async (url: string) =>
      (await user.post('/1/clouddrive/offline/save_to/parse?api_ver=2', { ...body, url })).body.code
    const before = visits.length
    expect([await save(`${origin}/named`), await save(`${strict.addresses.browser}/pages/privacy`)]).toEqual([
      25005, 0,
    ])
    expect(visits).toHaveLength(before)
  })

  it.each([
    { why: 'endless redirects', url: '/loop', code: 25005 },
    { why: 'a missing page', url: '/gone', code: 25005 },
    { why: 'a file too large for the membership', url: '/huge.bin', code: 32004 },
    { why: 'an unsupported kind of link', url: 'ftp://localhost/a', code: 14016 },
  ])('web links are refused: $why', async ({ url, code }) => {
    expect((await saveLink(url.startsWith('/') ? origin + url : url)).code).toBe(code)
  })

  it('web links fail when the server closes the connection early, and can be tried again', async () => {
    const { data } = await saveLink(`${origin}/cut.bin`)
    expect(await ended(data.task_id)).toMatchObject({ status: 3, error_code: 1003 })
    const retried = await caller.post('/1/clouddrive/task/status', { task_ids: [data.task_id], op_type: 1 })
    expect(retried.body.data.list).toEqual([{ task_id: data.task_id, status: 1 }])
    expect((await ended(data.task_id)).status).toBe(3)
  })
})

describe('magnet links and torrents', () => {
  it('the service lists the files of a magnet link, and needs no download for files that it already has', async () => {
    const url = links['湖的声音']!
    const { data } = await look({ url })
    expect(data).toMatchObject({
      title: '湖的声音',
      finished: true,
      files: [
        { file_no: 0, file_name: '说明.txt', path: '说明.txt' },
        { file_no: 1, file_name: '鸟.txt', path: '声音/鸟.txt', format_type: 'text/plain' },
      ],
    })
    const predicted = await offline('download/download_predict', { url })
    expect(predicted.data.resource_info.download_task_finish).toBe(1)

    const saved = (await submit(url)).data
    expect(saved.finished).toBe(true)
    expect(String(await contentOf('/湖的声音/声音/鸟.txt'))).toMatch(/^(啾啾。\n)+$/)
    const fast = (await submit(url, { parse_mode: 14, selected_files: [0] })).data
    expect(fast).toMatchObject({
      fid: expect.any(String),
      speedup_dl_info: { speedup_session: expect.any(String) },
    })
    const links_ = await caller.post('/1/clouddrive/file/download', {
      fids: [fast.fid],
      speedup_session: 'x',
      parse_mode: 14,
    })
    expect((await caller.send('GET', links_.body.data[0].download_url)).body).toContain('湖的声音')
  })

  it('opens a torrent file in the drive, and reports an error if nobody offers its files for download', async () => {
    const { tree, contents } = cloud.files
    const add = (bytes: Buffer, file_name: string) =>
      tree.addFile(caller.uid, { pdir_fid: '0', file_name, content: contents.add(bytes) }).fid
    const own = torrent('我的', { 'a/b.txt': Buffer.from('b') })
    const { data } = await look({ fid: add(own, '我的.torrent') })
    expect(data.files).toMatchObject([{ path: 'a/b.txt', size: 1 }])
    const magnet = `magnet:?xt=urn:btih:${readTorrent(own).infoHash}`
    expect((await look({ url: magnet })).code).toBe(25005)
    expect((await look({ fid: add(Buffer.from('d4:infoi1'), 'x.torrent') })).code).toBe(25005)
    expect((await look({ fid: 'of somebody else' })).code).toBe(21001)
    const task = (await offline('download/submit', { token: data.token, pdir_fid: '0', selected_files: [0] }))
      .data
    expect(await ended(task.task_id)).toMatchObject({ status: 3, error_code: 1002 })
  })

  it('a torrent file that contains too many values is refused, even if the file is small', () => {
    const bytes = Buffer.from(`d4:infol${'de'.repeat(1_000_000)}ee`)
    expect(() => readTorrent(bytes)).toThrow('too many values')
  })

  it('the service downloads the files of a magnet link in the background, and reports how many of them it could save', async () => {
    const { task_id, finished } = (await submit(links['缺一卷的丛书']!)).data
    expect(finished).toBe(false)
    expect((await submit(links['缺一卷的丛书']!)).code).toBe(32007)
    expect(await ended(task_id)).toMatchObject({ status: 2, completed_num: 3, file_num: 4, file_type: 0 })
    expect(cloud.files.tree.byPath(caller.uid, '/缺一卷的丛书')!.include_items).toBe(3)
  })

  it('finds the magnet link or web address inside a link that begins with "thunder:"', async () => {
    const wrap = (link: string) => `thunder://${Buffer.from(`AA${link}ZZ`).toString('base64')}`
    expect((await look({ url: wrap(links['湖的声音']!) })).data.title).toBe('湖的声音')
    expect((await look({ url: wrap(`${origin}/t.txt`) })).data.files).toMatchObject([
      { file_name: 't.txt', size: 17 },
    ])
    expect((await look({ url: links['公开课录音.wav']! })).data.files).toHaveLength(1)
  })

  it.each([
    { title: '违规的资源', code: 22001 },
    { title: '单个文件过大', code: 25003 },
    { title: '总大小超限', code: 25004 },
    { title: '湖的声音', who: { total_capacity: 5 }, code: 32003 },
    { title: '湖的声音', who: { quotas: { left: { offline_download: 0 } } }, code: 32005 },
    { title: '湖的声音', who: { quotas: { left: { fast_download: 0 } } }, parse_mode: 14, code: 32022 },
  ])(
    'links and torrents are refused with code $code: $title',
    async ({ title, who, code, parse_mode = 0 }) => {
      const guest = cloud.signIn(who)
      const parsed = await look({ url: links[title]! }, guest)
      const answer = parsed.code === 0 ? await submit(links[title]!, { parse_mode }, guest) : parsed
      expect(answer.code).toBe(code)
      expect(cloud.files.tree.children(guest.uid, '0')).toEqual([])
    },
  )
})

it('a tester can make tasks fail, pause or finish, and users can count and delete their tasks', async () => {
  const seen = async (end: string) => {
    await cloud.steer.post('/tasks', { kind: 'offline', polls: 2, end })
    const { data } = await saveLink(`${origin}/${end}.txt`)
    return [await progress(data.task_id), await progress(data.task_id), await ended(data.task_id)].map(
      task => task.status,
    )
  }
  expect(await seen('fail')).toEqual([1, 1, 3])
  expect(await seen('pause')).toEqual([1, 1, 4])
  expect(await seen('finish')).toEqual([1, 1, 2])

  const failed = await list('3')
  const [{ task_id }] = failed
  await caller.post('/1/clouddrive/task/status', { task_ids: [task_id], op_type: 0 })
  expect((await progress(task_id)).status).toBe(4)
  const { count } = (await caller.get('/1/clouddrive/task/count', { status: '0,1,2,3,4', task_type: '5,6' }))
    .body.data
  expect(count['3']).toBe(failed.length - 1)
  await caller.send('POST', '/1/clouddrive/task/delete/all', { query: { task_type: '5,6', status: '2' } })
  expect(await list('2')).toEqual([])
})

it('a paused decompression can be continued, and a running one cancelled', async () => {
  const sample = await startTestCloud({ seed: 'default' })
  try {
    const me = sample.signIn({ uid: '1001' })
    const { fid } = sample.files.tree.byPath('1001', '/压缩包/小说手稿.zip')!
    const steer = async (task_ids: string[], op_type: number) =>
      (await me.post('/1/clouddrive/task/status', { task_ids, op_type })).body.data.list[0].status
    const read = async (task_id: string) => (await me.get('/1/clouddrive/task', { task_id })).body.data.status
    await sample.steer.post('/tasks', { kind: 'unarchive', polls: 0, end: 'pause' })
    const { task_id } = (await me.post('/1/clouddrive/archive/unarchive', { fid, select_mode: 1 })).body.data
    expect(await read(task_id)).toBe(4)
    expect(await steer([task_id], 1)).toBe(1)
    await vi.waitFor(async () => expect(await read(task_id)).toBe(2))

    await sample.steer.post('/tasks', { kind: 'unarchive', polls: 9, end: 'finish' })
    const next = (await me.post('/1/clouddrive/archive/unarchive', { fid, select_mode: 1 })).body.data
    expect(await steer([next.task_id], 0)).toBe(4)

    const { count } = (await me.get('/1/clouddrive/task/count', { task_type: '5,6' })).body.data
    expect(count).toEqual({ 1: 1, 2: 2, 3: 4 })
  } finally {
    await sample.close()
  }
})

it('keeps what a client reports about a link', async () => {
  const hint = { url: `${origin}/a`, parse_mode: 1, resource_hint: { download_type: 'WEB' } }
  expect((await offline('save_to/resource_patch', hint)).code).toBe(0)
  expect((await cloud.steer.get('/link-hints', { url: hint.url })).body).toEqual(hint)
})

it('returns bookmarks only to their owner, as plain or encrypted text', async () => {
  const list = [
    { guid: 'a', name: '湖', url: 'http://localhost/', is_dir: false, dir_path: '', index: 1, icon_url: '' },
  ]
  await cloud.steer.post('/bookmarks', { uid: caller.uid, list })
  const ask = async (kps: string) =>
    (
      await cloud.guest.send('POST', '/cloud/vemlosync/list_data', {
        query: { kps },
        body: { data_type: 50011, anchor: 0 },
      })
    ).body
  const badge = cloud.cloud.users.badge(caller.uid)
  const reply = await ask(badge)
  expect(reply).toMatchObject({ code: 0, data: { list, newAnchor: expect.any(Number) } })
  expect((await ask(`${caller.uid}-x`)).code).not.toBe(0)
  await cloud.steer.post('/settings', { bookmark_form: 'text' })
  const plain = gunzipSync(Buffer.from(cloud.cloud.cipher.decrypt(await ask(badge))!, 'base64'))
  expect(JSON.parse(plain.toString())).toEqual(reply)
})

it('the service offers sample web pages with files that users can save to the drive', async () => {
  const page = (await cloud.guest.get('/s', { q: '<湖>' })).body
  expect(page).toContain('&#60;湖&#62;')
  const [path] = /\/pages\/lake\/[^"]+/.exec(page)!
  const file = await cloud.guest.send('GET', path, { headers: { range: 'bytes=0-3' } })
  expect(file).toMatchObject({ status: 206, body: '%PDF' })
  expect((await saveLink(cloud.addresses.search + path)).data.file_info.file_name).toBe('湖边的一天.pdf')
  const address = async (name: string) => (await cloud.guest.get('/resolve', { name, type: 1 })).body.Answer
  expect(await address('vemlo.localhost')).toEqual([{ type: 1, data: '127.0.0.1' }])
  expect(await address('example.com')).toEqual([])

  // A web page can pass files to the client by a link. Only the owner of the files can use this link.
  const { fid } = cloud.files.tree.createFolder(caller.uid, '0', '交给客户端')
  const { id } = (await cloud.steer.post('/handovers', { uid: caller.uid, fids: [fid] })).body
  expect((await caller.get('/api/deeplink/fetch', { id })).body.data.list).toEqual([fid])
  expect((await cloud.signIn().get('/api/deeplink/fetch', { id })).body.success).toBe(false)
})
