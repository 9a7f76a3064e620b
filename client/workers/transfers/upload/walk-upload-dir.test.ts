import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { lookAt, readFolder } from '../bytes/local-file.ts'
import { type Disk, type WalkNode, walkUploadDir } from './walk-upload-dir.ts'

const disk: Disk = {
  lookAt: async path => lookAt(path),
  readFolder: async (path, _, within) => (await Array.fromAsync(readFolder(path, within))).flat(),
}

it("does not follow a link that has replaced a folder, but creates the link's parent folder in the drive", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'walk-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'up/2026'), { recursive: true })
  mkdirSync(join(folder, 'other disk'))
  writeFileSync(join(folder, 'other disk/b.txt'), 'b')
  symlinkSync(join(folder, 'other disk'), join(folder, 'up/2026/moved'))
  const nodes: WalkNode[] = []
  const links: string[] = []
  const { signal } = new AbortController()
  const walk = { disk, minAmount: 1000, leaveDirs: ['2026/moved'], signal }
  const { unreadable } = await walkUploadDir(join(folder, 'up'), walk, async batch => {
    nodes.push(...batch.nodes)
    links.push(...batch.links)
  })
  expect({ unreadable, links }).toEqual({ unreadable: [], links: ['2026/moved'] })
  expect(nodes).toMatchObject([{ relativePath: '2026', driveFolder: '2026', isFile: false }])
})
