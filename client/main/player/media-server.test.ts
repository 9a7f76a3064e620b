import { Server } from 'node:net'
import { afterEach, expect, it, vi } from 'vitest'
import { MediaError, MediaServer } from './media-server.ts'

const FILM = Buffer.from(Array.from({ length: 100_000 }, (_, at) => at % 251))

/**
 * Requests get these `answers` in order, and the last one repeats. If an answer is a number, the connection breaks
 * after that many bytes.
 */
function drive(...answers: (number | 'whole' | 'refused' | 'expired' | 'broken')[]) {
  const asked: string[] = []
  const links: string[] = []
  let renewed = 0
  const server = new MediaServer({
    async findSource(fid) {
      if (fid === 'gone') throw new MediaError(404, 'gone')
      links.push(`https://a.test/${links.length + 1}`)
      return {
        url: links.at(-1)!,
        size: FILM.length,
        type: fid === 'text' ? 'text/html' : 'video/x-matroska',
      }
    },
    renewLogin: async () => ++renewed,
    http: {
      async stream({ url, headers = {} }) {
        asked.push(`${url} ${headers['range']}`)
        const answer = answers.length > 1 ? answers.shift()! : answers[0]!
        if (answer === 'broken') throw new Error('ECONNRESET')
        const status = answer === 'refused' ? 403 : answer === 'expired' ? 412 : 206
        const [, from, to] = /bytes=(\d+)-(\d+)/.exec(headers['range']!)!.map(Number)
        const body = FILM.subarray(from, typeof answer === 'number' ? from! + answer : to! + 1)
        return {
          ...{ status, statusText: '', url, cancel() {} },
          headers: { 'content-range': `bytes ${from}-${to}/${FILM.length}` },
          stream: (async function* () {
            yield body
            if (typeof answer === 'number') throw new Error('cut')
          })(),
        }
      },
    },
  })
  return { server, asked, links, renewed: () => renewed }
}

let server: MediaServer | undefined
afterEach(() => server?.close())

async function get(given: MediaServer, fid = 'film', range?: string) {
  server = given
  const player = await given.open()
  const answer = await fetch(`${player.address}/${fid}?video&from=0`, { headers: range ? { range } : {} })
  return { player, answer, bytes: Buffer.from(await answer.arrayBuffer()) }
}

it('sends a film whole or in part, always as MP4 video', async () => {
  const { answer, bytes } = await get(drive('whole').server)
  expect([answer.status, answer.headers.get('content-type')]).toEqual([200, 'video/mp4'])
  expect(answer.headers.get('x-content-type-options')).toBe('nosniff')
  expect(bytes.equals(FILM)).toBe(true)
  const piece = await get(drive('whole').server, 'film', 'bytes=500-')
  expect(piece.answer.headers.get('content-range')).toBe('bytes 500-99999/100000')
  expect(piece.bytes.equals(FILM.subarray(500))).toBe(true)
})

it.each([
  { why: 'the connection breaks', answers: [30_000, 'broken', 'whole'] as const, links: 1 },
  { why: 'the link expires during playback', answers: [30_000, 'refused', 'whole'] as const, links: 2 },
  { why: 'the login for downloads expires', answers: ['expired', 'whole'] as const, links: 2, renewed: 1 },
])('continues at the same byte when $why', async ({ answers, links, renewed = 0 }) => {
  const given = drive(...answers)
  const { bytes } = await get(given.server)
  expect(bytes.equals(FILM)).toBe(true)
  expect([given.links.length, given.renewed()]).toEqual([links, renewed])
})

it.each([
  { why: 'the file no longer exists', fid: 'gone', status: 404 },
  { why: 'the file is a web page', fid: 'text', status: 415 },
  { why: 'the player asks for bytes after the end', fid: 'film', range: 'bytes=100000-', status: 416 },
  { why: 'the drive keeps refusing', fid: 'film', answers: ['refused'] as const, status: 502 },
])('answers with an error when $why', async ({ fid, range, answers = ['whole'] as const, status }) => {
  const { answer } = await get(drive(...answers).server, fid, range)
  expect(answer.status).toBe(status)
})

it('plays the next film after the server could not start for the first one', async () => {
  const { server } = drive('whole')
  vi.spyOn(Server.prototype, 'listen').mockImplementationOnce(function (this: Server) {
    setImmediate(() => this.emit('error', new Error('EMFILE')))
    return this
  })
  await expect(server.open()).rejects.toThrow('EMFILE')
  expect((await get(server)).answer.status).toBe(200)
})

it('answers only players that are open', async () => {
  const { player } = await get(drive('whole').server)
  const guess = player.address.replace(/\w+$/, 'a'.repeat(32))
  expect((await fetch(`${guess}/film`)).status).toBe(404)
  player.close()
  expect((await fetch(`${player.address}/film`)).status).toBe(404)
})
