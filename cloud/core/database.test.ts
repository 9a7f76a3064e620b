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
let reported: string[]

beforeEach(() => {
  db.clear()
  reported = []
})
afterAll(() => {
  db.close()
  rmSync(folder, { recursive: true })
})

const add = (text: string, before: string | null = null) => {
  db.run('INSERT INTO notes VALUES (?, ?)', text, before)
  db.onceStored(() => reported.push(text))
  if (text.startsWith('bad')) throw new Error(text)
}
const notes = () => db.all<{ text: string }>('SELECT text FROM notes ORDER BY text').map(({ text }) => text)
const outcome = async (works: Promise<void>[]) =>
  (await Promise.allSettled(works)).map(({ status }) => status === 'fulfilled')

it('undoes only the failed transaction when several are stored together', async () => {
  const works = ['a', 'bad', 'b'].map(text => db.sharedTransaction(() => add(text)))
  expect(reported).toEqual([])
  expect(await outcome(works)).toEqual([true, false, true])
  expect([notes(), reported]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ])
})

it('reports a failure to every caller if several transactions cannot be stored together', async () => {
  const works = [db.sharedTransaction(() => add('a')), db.sharedTransaction(() => add('b', 'nobody'))]
  expect(await outcome(works)).toEqual([false, false])
  expect([notes(), reported]).toEqual([[], []])
  await db.sharedTransaction(() => add('c'))
  expect([notes(), reported]).toEqual([['c'], ['c']])
})

it('stores an ordinary transaction immediately, even while other transactions wait to be stored together', async () => {
  const shared = db.sharedTransaction(() => add('a'))
  db.transaction(() => add('b'))
  expect(reported).toEqual(['a', 'b'])
  expect(() => db.transaction(() => add('bad'))).toThrow('bad')
  await shared
  expect(notes()).toEqual(['a', 'b'])
})

describe('a database on a full disk', () => {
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

  it('reports a lost transaction to its caller, and still stores the next one', async () => {
    const lost = db.sharedTransaction(() => add('a'))
    expect(() => db.run('INSERT INTO notes VALUES (?, NULL)', long)).toThrow('full')
    const kept = db.sharedTransaction(() => add('b'))
    expect(await outcome([lost, kept])).toEqual([false, true])
    expect([notes(), reported]).toEqual([['b'], ['b']])
  })

  it('stores changes later if no caller waits for them', () => {
    vi.useFakeTimers()
    db.storeInTime(() => add(long))
    expect(notes()).toEqual([])
    limit(1_000_000)
    vi.advanceTimersByTime(10_000)
    expect(notes()).toEqual([long])
  })
})
