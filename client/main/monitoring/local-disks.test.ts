import { expect, it } from 'vitest'
import { readDf, readLocalDisks, readWmic } from './local-disks.ts'

it('reads every disk, even if its name has spaces or its size is missing', () => {
  const text = `Filesystem     1024-blocks      Used Available Capacity Mounted on
/dev/sda1        100         40        60      40% /
//nas/our films  200         50       150      25% /media/our  films
none             -            -         -        - /sys`
  expect(readDf(text).map(({ mounted, blocks, used }) => [mounted, blocks, used])).toEqual([
    ['/', 100, 40],
    ['/media/our  films', 200, 50],
    ['/sys', 0, 0],
  ])
  const lines = [
    '',
    '',
    'Caption=C:',
    'DriveType=3',
    'FreeSpace=25',
    'Size=100',
    '',
    '',
    'Caption=D:',
    'DriveType=2',
    'FreeSpace=',
    'Size=',
  ]
  expect(readWmic(lines.join('\r\r\n'))).toEqual([
    { mounted: 'C:', drivetype: 3, blocks: 100, used: 75, available: 25 },
    { mounted: 'D:', drivetype: 2, blocks: 0, used: 0, available: 0 },
  ])
})

it('finds the disk that contains the client', async () => {
  const disks = await readLocalDisks()
  expect(disks.some(({ mounted, blocks }) => import.meta.dirname.startsWith(mounted) && blocks > 0)).toBe(
    true,
  )
})
