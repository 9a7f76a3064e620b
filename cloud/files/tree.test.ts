import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing.ts'
import type { Files } from './files.ts'
import type { FileTree } from './tree.ts'

let cloud: TestCloud
let files: Files
let tree: FileTree
beforeAll(async () => {
  cloud = await startTestCloud()
  files = cloud.files
  tree = files.tree
})
afterAll(() => cloud.close())

function newDrive(total_capacity = 1000): string {
  return cloud.cloud.users.create({ total_capacity }).uid
}

function used(uid: string): number {
  return cloud.cloud.users.find(uid)!.use_capacity
}

function put(uid: string, path: string, bytes: string) {
  const names = path.split('/')
  const file_name = names.pop()!
  return tree.addFile(uid, {
    pdir_fid: tree.ensureFolder(uid, '0', names.join('/')),
    file_name,
    content: files.contents.add(bytes),
  })
}

function paths(uid: string): string[] {
  return tree
    .children(uid, '0')
    .flatMap(row => tree.subtree(uid, row.fid))
    .map(row => (row.dir === '' ? '' : `${row.dir}/`) + row.file_name)
    .sort()
}

const code = (code: number) => expect.objectContaining({ code })

describe('folders and files of a drive', () => {
  it('deletes a folder as one entry and restores it, even when its parent folder was deleted too', () => {
    const uid = newDrive()
    put(uid, 'a/b/one.txt', 'one')
    put(uid, 'a/b/c/two.txt', 'three')
    const before = paths(uid)
    const b = tree.byPath(uid, '/a/b')!
    expect(used(uid)).toBe(8)

    files.recycled.add(uid, [b.fid])
    expect([paths(uid), used(uid), tree.byPath(uid, 'a')!.include_items]).toEqual([['a'], 0, 0])
    expect(() => files.recycled.add(uid, [b.fid])).toThrow(code(23004))
    files.recycled.add(uid, [tree.byPath(uid, 'a')!.fid])
    const records = cloud.cloud.db.all<{ record: number }>('SELECT record FROM recycled WHERE uid = ?', uid)
    files.recycled.recover(uid, [records[0]!.record])
    expect([paths(uid), used(uid)]).toEqual([before, 8])
    expect(tree.byPath(uid, 'a')).toMatchObject({ include_items: 1, sub_dirs: 1 })

    files.recycled.recover(uid, [records[1]!.record])
    expect(paths(uid)).toEqual(['a', 'a(1)', ...before.slice(1)])
  })

  it('dates a photo by the time it was taken, not by the time it was copied', () => {
    const photo = { pdir_fid: '0', file_name: 'lake.jpg', content: files.contents.add('lake') }
    const [shot, copied] = [1_300_000_000_000, 1_700_000_000_000]
    const taken = (facts: object) => tree.addFile(newDrive(), { ...photo, l_created_at: copied, ...facts })
    expect(taken({ l_shot_at: shot }).l_created_at).toBe(shot)
    expect(taken({ l_shot_at: 0 }).l_created_at).toBe(copied)
  })

  it('restores and removes deleted files without searching all drives', () => {
    const uid = newDrive()
    const { db } = cloud.cloud
    const fids = [put(uid, 'kept.txt', '1').fid, put(uid, 'removed.txt', '2').fid]
    files.recycled.add(uid, fids)
    const [kept, removed] = fids.map(fid => tree.find(uid, fid)!.bin)
    const queries = (['get', 'all', 'run'] as const).map(way => vi.spyOn(db, way))
    files.recycled.recover(uid, [kept!])
    files.recycled.purge(uid, [removed!])
    const asked = queries.flatMap(({ mock }) => mock.calls)
    for (const query of queries) query.mockRestore()
    const plans = asked.flatMap(([sql, ...values]) =>
      db.all<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, ...values).map(({ detail }) => detail),
    )
    expect(plans).toContainEqual(expect.stringContaining('files_bin'))
    expect(plans.filter(step => /^SCAN (files|revisions)\b/.test(step))).toEqual([])
  })

  it.each([
    {
      what: 'files',
      add: (uid: string) =>
        tree.addFile(uid, { pdir_fid: '0', file_name: 'a.txt', content: files.contents.add('a') }),
      names: ['a.txt', 'a(1).txt', 'a(7999).txt'],
    },
    {
      what: 'folders',
      add: (uid: string) => tree.createFolder(uid, '0', 'a', { clash: 'suffix' }),
      names: ['a', 'a(1)', 'a(7999)'],
    },
  ])(
    'stores thousands of $what with the same name in seconds, since all other users have to wait meanwhile',
    ({ add, names }) => {
      const uid = newDrive(100_000)
      const made = cloud.cloud.db.transaction(() => Array.from({ length: 8000 }, () => add(uid).file_name))
      expect([made[0], made[1], made.at(-1)]).toEqual(names)
    },
  )

  it('can rename a moved file to "a(1).txt" even if its old folder has another file with this name', () => {
    const uid = newDrive()
    const { fid } = put(uid, 'from/a.txt', '1')
    put(uid, 'from/a(1).txt', '2')
    put(uid, 'to/a.txt', '3')
    tree.move(uid, [fid], tree.byPath(uid, '/to')!.fid, 'suffix')
    expect(paths(uid)).toEqual(['from', 'from/a(1).txt', 'to', 'to/a(1).txt', 'to/a.txt'])
  })

  it('puts all files for the folder "a" into one new folder "a(1)" if a file already has the name "a"', () => {
    const uid = newDrive()
    put(uid, 'a', 'a file')
    put(uid, 'a/b/one.txt', 'one')
    put(uid, 'a/b/two.txt', 'two')
    expect(paths(uid)).toEqual(['a', 'a(1)', 'a(1)/b', 'a(1)/b/one.txt', 'a(1)/b/two.txt'])
  })

  it('copies a folder to another account completely, or not at all when it does not fit', () => {
    const [from, to, small] = [newDrive(), newDrive(), newDrive(4)]
    put(from, 'trip/day.txt', 'hello')
    const fids = [tree.byPath(from, 'trip')!.fid]
    tree.copy(from, fids, to, '0')
    const [copy] = tree.copy(from, fids, to, '0')
    expect([paths(to), used(to), copy!.include_items]).toEqual([
      ['trip', 'trip(1)', 'trip(1)/day.txt', 'trip/day.txt'],
      10,
      1,
    ])
    expect(() => tree.copy(from, fids, small, '0')).toThrow(code(32003))
    expect([paths(small), used(small)]).toEqual([[], 0])
  })

  it('copies large folders in steps, without files that are deleted meanwhile', async () => {
    const [from, to] = [newDrive(10_000), newDrive(10_000)]
    const content = files.contents.add('byte')
    for (const folder of ['all/gone', 'all/kept']) {
      const pdir_fid = tree.ensureFolder(from, '0', folder)
      for (let at = 0; at < 600; at++) tree.addFile(from, { pdir_fid, file_name: `${at}.txt`, content })
    }
    const { signal } = new AbortController()
    const fids = [tree.byPath(from, 'all')!.fid]
    const copying = tree.copyInSlices(signal, from, fids, to, '0')
    expect(copying).toBeInstanceOf(Promise)
    await vi.waitFor(() => files.recycled.add(to, [tree.byPath(to, 'all/gone')!.fid]), { interval: 1 })
    put(to, 'all/kept/599.txt', 'mine')
    files.recycled.add(from, [tree.byPath(from, 'all/kept/7.txt')!.fid])
    const [copy] = await copying
    expect([copy!.file_name, copy!.include_items, paths(to).length, used(to)]).toEqual(['all', 1, 602, 2400])
    expect(tree.byPath(to, 'all/kept')!.include_items).toBe(600)
    expect(tree.byPath(to, 'all/kept/599(1).txt')).toBeDefined()
  })

  it('the copy of a folder contains each file exactly once, even if the owner renames files meanwhile', async () => {
    const [from, to] = [newDrive(10_000), newDrive(10_000)]
    for (let number = 100; number < 700; number++) put(from, `many/${number}.txt`, 'x')
    const fids = [tree.byPath(from, 'many')!.fid]
    const copying = tree.copyInSlices(new AbortController().signal, from, fids, to, '0')
    tree.rename(from, tree.byPath(from, 'many/100.txt')!.fid, 'last.txt')
    tree.rename(from, tree.byPath(from, 'many/699.txt')!.fid, '0 first.txt')
    await copying
    expect(paths(to)).toEqual(paths(from))
  })

  it('the copy of a folder contains each file exactly once, even if the owner moves files inside the folder meanwhile', async () => {
    const [from, to] = [newDrive(10_000), newDrive(10_000)]
    for (let number = 0; number < 600; number++) put(from, `all/many/${number}.txt`, 'x')
    put(from, 'all/other/a.txt', 'x')
    const before = paths(from)
    const [all, many, other, first, last] = ['', '/many', '/other', '/other/a.txt', '/many/599.txt'].map(
      path => tree.byPath(from, `all${path}`)!.fid,
    )
    const copying = tree.copyInSlices(new AbortController().signal, from, [all!], to, '0')
    tree.move(from, [first!], many!)
    tree.move(from, [last!], other!)
    await copying
    expect(paths(to)).toEqual(before)
  })

  it('the copy of a folder contains files that the owner moves to another subfolder meanwhile, but no deleted files', async () => {
    const [from, to] = [newDrive(10_000), newDrive(10_000)]
    for (let number = 0; number < 600; number++) put(from, `all/day ${number % 3}/${number}.txt`, 'x')
    put(from, 'all/z/gone/a.txt', 'x')
    const before = paths(from).filter(path => !path.startsWith('all/z/gone'))
    const fidOf = (path: string) => tree.byPath(from, `all${path}`)!.fid
    const copying = tree.copyInSlices(new AbortController().signal, from, [fidOf('')], to, '0')
    for (const folder of ['/day 1', '/day 2']) {
      const inside = tree.children(from, fidOf(folder)).map(({ fid }) => fid)
      tree.move(from, inside, fidOf('/day 0'))
      files.recycled.add(from, [fidOf(folder)])
    }
    files.recycled.add(from, [fidOf('/z/gone')])
    await copying
    expect(paths(to)).toEqual(before)
    expect(tree.byPath(to, 'all/day 1')!.include_items).toBe(200)
  })

  it('copies nothing twice when restarts interrupt the copying', async () => {
    const [from, to] = [newDrive(), newDrive()]
    for (let number = 0; number < 150; number++) put(from, `all/${number}.txt`, 'x')
    const copy = async ({ signal }: AbortController) =>
      tree.copyInSlices(signal, from, [tree.byPath(from, 'all')!.fid], to, '0', { task: 'cut off' })
    const restart = new AbortController()
    const first = copy(restart)
    restart.abort()
    await expect(first).rejects.toThrow()
    // The first run of this loop copies the remaining files. The second run simulates a restart after the last copy, so
    // it must copy nothing.
    for (let time = 0; time < 2; time++) await copy(new AbortController())
    expect(paths(to)).toEqual(paths(from))
  })

  it('never copies more than fits, even when two copies run at the same time', async () => {
    const [from, to] = [newDrive(10_000), newDrive(900)]
    for (let number = 0; number < 600; number++) put(from, `many/${number}.txt`, 'x')
    const copy = async () =>
      tree.copyInSlices(new AbortController().signal, from, [tree.byPath(from, 'many')!.fid], to, '0')
    const [one, other] = await Promise.allSettled([copy(), copy()])
    expect([one, other].filter(({ status }) => status === 'fulfilled').length).toBeLessThan(2)
    expect(used(to)).toBeLessThanOrEqual(900)
  })

  it('keeps the bytes of a file as long as any drive uses them', async () => {
    const [uid, other] = [newDrive(), newDrive()]
    const row = put(uid, 'kept.txt', 'bytes of two')
    const path = (await files.contents.path(row.content))!
    tree.copy(uid, [row.fid], other, '0')
    tree.addVersion(uid, row.fid, files.contents.add('new bytes'))
    const purgeAll = (owner: string) => {
      files.recycled.add(
        owner,
        tree.children(owner, '0').map(({ fid }) => fid),
      )
      const records = cloud.cloud.db.all<{ record: number }>(
        'SELECT record FROM recycled WHERE uid = ?',
        owner,
      )
      files.recycled.purge(
        owner,
        records.map(({ record }) => record),
      )
    }
    purgeAll(uid)
    expect(readFileSync(path, 'utf8')).toBe('bytes of two')
    purgeAll(other)
    expect(() => readFileSync(path)).toThrow('ENOENT')
  })

  it.each([
    { why: 'a folder into itself', move: 'a', to: 'a', refused: 23003 },
    { why: 'a folder into its own subfolder', move: 'a', to: 'a/b/c', refused: 23003 },
    { why: 'a folder to a place where its name is taken', move: 'a/b', to: 'd', refused: 23008 },
    { why: 'a folder into a file', move: 'a', to: 'file', refused: 14013 },
    { why: 'a folder that belongs to the service', move: '来自：分享', to: 'a', refused: 23015 },
  ])('refuses a move that is not possible: $why', ({ move, to, refused }) => {
    const uid = newDrive()
    for (const path of ['a/b/c', 'd/b', 'd/e', '来自：分享']) tree.ensureFolder(uid, '0', path)
    put(uid, 'file', '')
    const before = paths(uid)
    const fid = (path: string) => tree.byPath(uid, path)!.fid
    expect(() => tree.move(uid, [fid('d/e'), fid(move)], fid(to))).toThrow(code(refused))
    expect(paths(uid)).toEqual(before)
  })
})
