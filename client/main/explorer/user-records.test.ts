import { randomBytes } from 'node:crypto'
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openSecurityComponent } from '../security/security-component.ts'
import { Bookmarks } from './bookmarks.ts'
import { VisitedPages } from './visited-pages.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 11, 30, 12) }))
afterEach(() => void vi.useRealTimers())

function memoryFile() {
  const values = new Map<string, unknown>()
  return {
    get: (key: string) => structuredClone(values.get(key)),
    set: (key: string, value: unknown) => void values.set(key, structuredClone(value)),
    delete: (key: string) => void values.delete(key),
  }
}
const visit = (url: string) => ({ uid: '1', url, name: '', icon_url: '' })

it('counts the visits to a page for each day', () => {
  const pages = new VisitedPages(memoryFile())
  const id = pages.add(visit('https://a.example:81/lake'))
  pages.describe(id, { name: '湖', icon_url: '' })
  pages.add(visit('https://b.example/'))
  expect(pages.add(visit('https://a.example:81/lake'))).toBe(id)
  vi.advanceTimersByTime(86_400_000)
  pages.add(visit('https://a.example:81/lake'))
  expect(pages.list().map(({ name, count }) => `${name} ${count}`)).toEqual([' 1', '湖 2', ' 1'])
  expect(pages.list()[1]!.icon_url).toBe('https://a.example:81/favicon.ico')
  pages.uncount('https://a.example:81/lake?again')
  expect(pages.list().map(({ count }) => count)).toEqual([0, 0, 1])
})

it('counts a redirected visit only for the page where it ends', () => {
  const pages = new VisitedPages(memoryFile())
  const shown = () =>
    pages.list().map(({ url, count }) => `${url.slice('https://a.example'.length)} ${count}`)
  pages.add(visit('https://a.example/'))
  let instead = pages.add(visit('https://a.example/'))
  for (const path of ['/goto', '/goto', '/lake']) {
    instead = pages.add({ ...visit(`https://a.example${path}`), instead })
  }
  expect(shown()).toEqual(['/lake 1', '/ 1'])
  pages.remove([instead])
  expect(pages.add({ ...visit('https://a.example/late'), instead })).toBe('')
  expect(shown()).toEqual(['/ 1'])
})

it('keeps the last 200 visited pages, but no deleted ones', () => {
  const pages = new VisitedPages(memoryFile())
  const first = pages.add(visit('https://a.example/'))
  pages.remove([first])
  pages.describe(first, { name: 'late', icon_url: '' })
  expect(pages.list()).toEqual([])
  for (let page = 0; page < 201; page++) pages.add(visit(`https://a.example/${page}`))
  expect(pages.list()).toHaveLength(200)
  expect(pages.list().at(-1)!.url).toBe('https://a.example/1')
  pages.remove()
  expect(pages.list()).toEqual([])
})

it('does not add a web page with an extremely long address to the list of visited pages', () => {
  const pages = new VisitedPages(memoryFile())
  expect(pages.add(visit(`https://a.example/${'a'.repeat(1_900_000)}`))).toBe('')
  expect(pages.list()).toEqual([])
})

it('keeps the bookmarks when the service fails, and leaves out unreadable bookmarks', async () => {
  const list = [
    { guid: '2', name: 'b', url: 'http://b.example/x', is_dir: false, index: 2 },
    { guid: '1', name: 'a', is_dir: true, index: 1 },
  ]
  const asked: unknown[] = []
  let answer = (): string => JSON.stringify({ code: 0, data: { list, newAnchor: 5 } })
  const file = memoryFile()
  const open = (cipher = openSecurityComponent(key)) =>
    new Bookmarks({
      file,
      cipher,
      decrypt: text => text.slice('secret '.length),
      http: {
        async request({ body }: { body: string }) {
          asked.push(JSON.parse(body).anchor)
          return { status: 200, body: new TextEncoder().encode(answer()) }
        },
      } as any,
    })
  const key = randomBytes(32).toString('base64')
  const names = (bookmarks: Bookmarks) => bookmarks.list().map(({ name }) => name)

  await open().fetch('badge')
  expect(JSON.stringify(file.get('bookmark_data'))).not.toContain('example')
  expect(names(open())).toEqual(['a', 'b'])
  expect(open().list()[1]!.icon_url).toBe('http://b.example/favicon.ico')

  answer = () => JSON.stringify({ code: 31001 })
  await expect(open().fetch('badge')).rejects.toThrow('31001')
  answer = () => JSON.stringify({ code: 0 })
  await open().fetch('badge')
  expect(names(open())).toEqual(['a', 'b'])
  for (const list of [{}, 'busy']) {
    answer = () => JSON.stringify({ code: 0, data: { list, newAnchor: 6 } })
    await expect(open().fetch('badge')).rejects.toThrow('unreadable_reply')
    expect(names(open())).toEqual(['a', 'b'])
  }
  const packed = gzipSync(JSON.stringify({ code: 0, data: { list: [null, list[1]], newAnchor: 6 } }))
  answer = () => `secret ${packed.toString('base64')}`
  const bookmarks = open()
  await bookmarks.fetch('badge')
  expect(names(bookmarks)).toEqual(['a'])
  answer = () => JSON.stringify({ code: 0, data: { newAnchor: 7 } })
  await bookmarks.fetch('badge')
  expect(names(bookmarks)).toEqual([])
  expect(asked).toEqual([0, 5, 5, 5, 5, 5, 6])
  expect(names(open(openSecurityComponent(randomBytes(32).toString('base64'))))).toEqual([])
})
