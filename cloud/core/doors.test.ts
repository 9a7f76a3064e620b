import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { Doors } from './doors.ts'

it('only one cloud service at a time can use a data folder, even after damaged files in it were replaced', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'doors-'))
  const open = async () => {
    const doors = await Doors.take(folder)
    await expect(Doors.take(folder)).rejects.toThrow('Another cloud')
    await doors.close()
    doors.db.close()
    return doors.secrets.serviceKey
  }
  const first = await open()
  expect(await open()).toBe(first)
  writeFileSync(join(folder, 'secrets.json'), '{"serviceKey":"the only one"}')
  writeFileSync(join(folder, 'ports.json'), '')
  const second = await open()
  const aside = readdirSync(folder).find(name => name.startsWith('secrets.json.unreadable'))!
  expect(readFileSync(join(folder, aside), 'utf8')).toContain('the only one')
  expect(second).not.toBe(first)
  expect(JSON.parse(readFileSync(join(folder, 'secrets.json'), 'utf8')).serviceKey).toBe(second)
  rmSync(folder, { recursive: true })
})

it('a cloud does not start when the requested port is in use', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'doors-'))
  const [first, second] = ['first', 'second'].map(name => join(folder, name))
  const doors = await Doors.take(first!)
  const [port] = doors.publicPorts as number[]
  await expect(Doors.take(second!, port)).rejects.toThrow('EADDRINUSE')
  await doors.close()
  doors.db.close()
  rmSync(folder, { recursive: true })
})

it.each([
  { why: 'incomplete', records: 'SQLite format 3\0 and no more' },
  { why: 'overwritten', records: 'something else '.repeat(500) },
  { why: 'empty', records: '' },
])('a cloud service does not start if its database is $why, and changes no files', async ({ records }) => {
  const folder = mkdtempSync(join(tmpdir(), 'doors-'))
  mkdirSync(join(folder, 'contents'))
  writeFileSync(join(folder, 'records.sqlite'), records)
  await expect(Doors.take(folder)).rejects.toThrow('Nothing was changed')
  expect(readdirSync(folder)).toEqual(['contents', 'records.sqlite'])
  expect(readFileSync(join(folder, 'records.sqlite'), 'utf8')).toBe(records)
  rmSync(folder, { recursive: true })
})
