import { beforeEach, expect, it } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import type { DriveFile } from './drive-file.ts'
import { loadAllRecordFiles } from './recent.ts'

/** Newest first. */
let times: number[]
let asked: (string | null)[]
/** The service returns at most this many files in one answer. */
let pageSize: number

let fidOf: (index: number) => string

const file = (event_tm: number, index: number): DriveFile => ({
  fid: fidOf(index),
  event_extra: { event_tm },
})

beforeEach(() => {
  asked = []
  pageSize = 100
  fidOf = index => `f${index}`
  const request = async ({ url }: { url: string }) => {
    const below = new URL(url).searchParams.get('max_tm')
    asked.push(below)
    const found = times.map(file).filter(({ event_extra }) => event_extra!.event_tm! < Number(below))
    const reply = { code: 0, data: { list: found.slice(0, pageSize), total: found.length } }
    return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
  }
  configureRequests({ platform: 'linux', http: { request } })
})

const record = (files: readonly DriveFile[] = []) => ({
  record_id: 'r',
  files,
  total_files: times.length,
  max_tm: times[0]!,
})
const load = async () => (await loadAllRecordFiles(record())).map(({ fid }) => fid)
const all = () => times.map((_, index) => `f${index}`)

it.each([
  { why: 'more than two pages', of: Array.from({ length: 250 }, (_, n) => 1000 - n) },
  { why: 'files of the same time on two pages', of: Array.from({ length: 250 }, (_, n) => 1000 - (n >> 4)) },
  { why: 'exactly one page', of: Array.from({ length: 100 }, (_, n) => 1000 - n) },
])('loads all files of a record with $why', async ({ of }) => {
  times = of
  expect(await load()).toEqual(all())
})

it('returns a file only once if the record contains it twice', async () => {
  times = Array.from({ length: 121 }, (_, n) => 1000 - n)
  fidOf = index => `f${index % 120}`
  expect(await load()).toEqual(all().slice(0, 120))
})

it('sends no request if the record already has all its files', async () => {
  times = [3, 2]
  expect(await loadAllRecordFiles(record([file(3, 0), file(2, 1)]))).toHaveLength(2)
  expect(asked).toEqual([])
})

it.each([
  { why: 'the service leaves out files with the same time', size: 100 },
  { why: 'the service sends an empty page before the end', size: 0 },
])('fails instead of returning an incomplete list if $why', async ({ size }) => {
  times = Array.from({ length: 250 }, () => 1000)
  pageSize = size
  await expect(load()).rejects.toThrow('left out')
})
