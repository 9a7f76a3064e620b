import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ReceivingFileRecord } from '#shared/notices/notification-payload.ts'
import { configureRequests } from '#shared/request/index.ts'
import { isFresh, parseMessage } from './push-messages.ts'
import { type ReceivedFiles, ReceivedFilesQueue } from './received-files.ts'

let notices: number[]
let opened: ReceivedFiles[]
let queue: ReceivedFilesQueue
/** The service waits for this promise before it answers a request. */
let answer: Promise<void>

vi.mock(import('../notices/show-desktop-notification.ts'), () => ({
  showDesktopNotification: ({ bizParams }: any) => void notices.push(bizParams.receivingFile.length),
}))

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  notices = []
  opened = []
  answer = Promise.resolve()
  queue = new ReceivedFilesQueue(files => void opened.push(files))
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url }) {
        await answer
        const fids = new URL(url).searchParams.get('fids')!.split(',')
        const data = fids.filter(fid => fid !== 'gone').map(fid => ({ fid, file_name: `${fid}.jpg` }))
        const reply = JSON.stringify({ code: 0, data, metadata: {} })
        return { status: 200, headers: {}, body: new TextEncoder().encode(reply) }
      },
    },
  })
})
afterEach(() => vi.restoreAllMocks())

const sent = (event_time: number, group_id: string, ...fid_list: string[]): ReceivingFileRecord => ({
  fid_list,
  event_time,
  device_info: { device_name: '手机' },
  extra: { group_id } as object,
})
const shown = () =>
  opened
    .at(-1)
    ?.receivingFile.map(({ fid }) => fid)
    .join(' ')

it('collects a hundred files in one dialog, and shows the newest', async () => {
  for (let at = 1; at <= 100; at++) queue.add(sent(at, 'g', `f${at}`))
  await expect.poll(shown).toBe('f100 f99 f98 f97')
  expect([notices, opened.length, opened[0]!.fileCount]).toEqual([[100], 1, 100])
})

it('adds files that arrive while others are loading, and marks files that no longer exist', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  answer = promise
  queue.add(sent(1, 'g', 'a'))
  await expect.poll(() => notices).toEqual([1])
  queue.add(sent(2, 'g', 'gone'))
  resolve()
  await expect.poll(shown).toBe('gone a')
  expect(opened.at(-1)!.receivingFile.map(({ isMissing }) => isMissing)).toEqual([true, false])
})

it('does not reopen the dialog that the user has just closed', async () => {
  queue.add(sent(1, 'g', 'a'))
  await expect.poll(shown).toBe('a')
  queue.end()
  queue.add(sent(2, 'g', 'b'))
  queue.add(sent(3, 'other', 'c'))
  await expect.poll(() => notices).toEqual([1, 2])
  await new Promise(done => setTimeout(done, 10))
  expect(opened).toHaveLength(1)
  queue.release()
  await expect.poll(shown).toBe('c')
})

it('keeps the dialog closed if the service answers only after the user has closed it', async () => {
  queue.add(sent(1, 'g', 'a'))
  await expect.poll(shown).toBe('a')
  const { promise, resolve } = Promise.withResolvers<void>()
  answer = promise
  queue.add(sent(2, 'other', 'b'))
  await expect.poll(() => notices).toEqual([1, 1])
  await new Promise(done => setTimeout(done, 10))
  queue.end()
  queue.release()
  resolve()
  await new Promise(done => setTimeout(done, 10))
  expect(opened).toHaveLength(1)
})

it('ignores messages that cannot be read, and files that arrived more than an hour ago', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const heard = ['{broken', '5', 'null', '{"fid_list":null}'].map(data => parseMessage({ data }))
  expect(heard).toEqual([undefined, undefined, undefined, { fid_list: [] }])
  const hour = 3_600_000
  expect([isFresh({ event_time: 1 }, hour + 1), isFresh({ event_time: 1 }, hour + 2)]).toEqual([true, false])
})
