import { expect, it, vi } from 'vitest'
import { ERiskType } from '#shared/enumeration.ts'
import { bizActions } from '../commands/biz-actions.ts'
import { downloadSelectedFiles, sortForDownload } from './download-files.ts'

const file = { fid: '1', file_name: 'a.txt', file_type: 1, size: 3, pdir_fid: '0' }
const risky = { ...file, fid: '2', risk_type: ERiskType.HIGH }
const nameless = { fid: '3' }

it('leaves out forbidden files, and files without a name', () => {
  const { infos, incomplete, isRefused } = sortForDownload([file, risky, nameless])
  expect(infos).toMatchObject([{ fid: '1', file_name: 'a.txt', dir_fid: '0' }])
  expect(incomplete).toMatchObject([{ fid: '3' }])
  expect(isRefused).toBe(false)
  expect(sortForDownload([risky])).toMatchObject({ infos: [], isRefused: true })
})

it('a double click starts only one download', async () => {
  const download = vi.spyOn(bizActions, 'bizDownload').mockResolvedValue('/home')
  await Promise.all([file, file, { ...file, fid: '4' }].map(one => downloadSelectedFiles([one])))
  expect(download.mock.calls.map(([{ infos }]) => infos[0]!.fid)).toEqual(['1', '4'])
})
