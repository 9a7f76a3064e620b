import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { Doors } from './doors.ts'

it('open for one cloud at a time, also when a power cut has left their files empty', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'doors-'))
  const open = async () => {
    const doors = await Doors.take(folder)
    await expect(Doors.take(folder)).rejects.toThrow('Another cloud')
    await doors.close()
    doors.db.close()
    return doors.secrets.controlToken
  }
  const first = await open()
  expect(await open()).toBe(first)
  for (const name of ['secrets.json', 'ports.json']) writeFileSync(join(folder, name), '')
  const second = await open()
  expect(second).not.toBe(first)
  expect(JSON.parse(readFileSync(join(folder, 'secrets.json'), 'utf8')).controlToken).toBe(second)
  rmSync(folder, { recursive: true })
})
