import { expect, it } from 'vitest'
import type { ShareTask } from '../share-calls.ts'
import { toDownloadInfos } from './share-download-infos.ts'

const share = { pwd_id: 'p', passcode: 'k9Xz', title: '假期&lt;1&gt;', first_fid: 'f1' } as ShareTask
const at = (file_name: string, n = 0) => ({ file_name, download_url: `https://d.test/${n}`, range_size: 1 })
const file = (fid: string, file_name: string) => ({ fid, file_name, size: 3, pdir_fid: 'd' })

it('a share that the service has packed is saved under the name of the zip file', () => {
  const [info, ...others] = toDownloadInfos(share, [at('假期.zip')], [])
  expect(info).toMatchObject({ fid: 'f1', file_name: '假期.zip', shareInfo: { file_name: '假期.zip' } })
  expect([info!.size, others]).toEqual([undefined, []])
})

it('returns one entry for each download address, even for files that are missing from the list of shared files', () => {
  const infos = toDownloadInfos(
    share,
    [at('a.txt', 1), at('a.txt', 2), at('gone.txt', 3), at('', 4)],
    [file('f1', 'a.txt'), file('f2', 'a.txt'), file('f3', 'other.txt')],
  )
  expect(infos.map(({ fid, file_name, size, shareInfo }) => [fid, file_name, size, shareInfo?.nth])).toEqual([
    ['f1', 'a.txt', 3, 0],
    ['f2', 'a.txt', 3, 1],
    ['', 'gone.txt', undefined, 0],
    ['', '假期<1>', undefined, 0],
  ])
})
