import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { DatabaseConfig } from '#shared/database/messages.ts'
import { openDatabase } from './open-database.ts'

const reports = {
  log() {},
  error(error: unknown) {
    throw error
  },
}
const first = {
  version: 1,
  steps: ['CREATE TABLE config (key TEXT UNIQUE, value0 TEXT)', 'CREATE TABLE a (id TEXT)'],
}
const config = (...migrations: DatabaseConfig['migrations'][number][]): DatabaseConfig => ({
  fileName: 'x.db',
  tables: {},
  pragmas: ['journal_mode = WAL'],
  migrations,
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'open-database-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

it('undoes a migration that fails halfway, and repeats the whole migration when the database is opened again', () => {
  openDatabase(folder, config(first), reports).db.close()
  const broken = {
    version: 2,
    steps: ['ALTER TABLE a ADD COLUMN size INTEGER', 'ALTER TABLE nowhere ADD COLUMN b'],
  }
  expect(() => openDatabase(folder, config(broken, first), reports)).toThrow('nowhere')

  const file = new DatabaseSync(join(folder, 'x.db'))
  expect(file.prepare('PRAGMA user_version').get()).toEqual({ user_version: 1 })
  expect(file.prepare('SELECT * FROM a').columns()).toHaveLength(1)
  file.close()

  const mended = { version: 2, steps: [broken.steps[0]!] }
  const { db, ready } = openDatabase(folder, config(mended, first), reports)
  expect(ready).toMatchObject({ preVersion: 1, currentVersion: 2, doVacuum: false })
  db.exec(`UPDATE config SET value0 = '${Date.now() - 8 * 86_400_000}'`)
  db.close()
  const again = openDatabase(folder, config(mended, first), reports)
  expect(again.ready).toMatchObject({ preVersion: 2, doVacuum: true })
  again.db.close()
})
