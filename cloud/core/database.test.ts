import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Database } from './database.ts'

const folder = mkdtempSync(join(tmpdir(), 'database-'))
const db = new Database(join(folder, 'records.sqlite'))
db.migrate('notes', [
  `CREATE TABLE notes (
    text TEXT PRIMARY KEY,
    -- Checked when everything is stored, so that a commit can fail.
    before TEXT REFERENCES notes DEFERRABLE INITIALLY DEFERRED
  )`,
])
let told: string[]

beforeEach(() => {
  db.clear()
  told = []
})
afterAll(() => {
  db.close()
  rmSync(folder, { recursive: true })
})

const add = (text: string, before: string | null = null) => {
  db.run('INSERT INTO notes VALUES (?, ?)', text, before)
  db.onceStored(() => told.push(text))
  if (text.startsWith('bad')) throw new Error(text)
}
const notes = () => db.all<{ text: string }>('SELECT text FROM notes ORDER BY text').map(({ text }) => text)
const outcome = async (works: Promise<void>[]) =>
  (await Promise.allSettled(works)).map(({ status }) => status === 'fulfilled')

it('undoes only the work that fails, however many share a commit', async () => {
  const works = ['a', 'bad', 'b'].map(text => db.sharedTransaction(() => add(text)))
  expect(told).toEqual([])
  expect(await outcome(works)).toEqual([true, false, true])
  expect([notes(), told]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ])
})

it('tells everybody when the common commit fails', async () => {
  const works = [db.sharedTransaction(() => add('a')), db.sharedTransaction(() => add('b', 'nobody'))]
  expect(await outcome(works)).toEqual([false, false])
  expect([notes(), told]).toEqual([[], []])
  await db.sharedTransaction(() => add('c'))
  expect([notes(), told]).toEqual([['c'], ['c']])
})

it('has stored a plain transaction on return, also while others wait for a common commit', async () => {
  const shared = db.sharedTransaction(() => add('a'))
  db.transaction(() => add('b'))
  expect(told).toEqual(['a', 'b'])
  expect(() => db.transaction(() => add('bad'))).toThrow('bad')
  await shared
  expect(notes()).toEqual(['a', 'b'])
})

describe('on a full disk', () => {
  const limit = (pages: number) => db.get(`PRAGMA max_page_count = ${pages}`)
  const long = 'long'.repeat(10_000)
  beforeEach(() => {
    limit(1)
    vi.spyOn(console, 'error').mockImplementation(() => {})
  })
  afterEach(() => {
    limit(1_000_000)
    vi.useRealTimers()
    vi.restoreAllMocks()
  })

  it('tells all whose work went with a failed change, and nobody else', async () => {
    const lost = db.sharedTransaction(() => add('a'))
    expect(() => db.run('INSERT INTO notes VALUES (?, NULL)', long)).toThrow('full')
    const kept = db.sharedTransaction(() => add('b'))
    expect(await outcome([lost, kept])).toEqual([false, true])
    expect([notes(), told]).toEqual([['b'], ['b']])
  })

  it('stores later what nobody waits for', () => {
    vi.useFakeTimers()
    db.storeInTime(() => add(long))
    expect(notes()).toEqual([])
    limit(1_000_000)
    vi.advanceTimersByTime(10_000)
    expect(notes()).toEqual([long])
  })
})
