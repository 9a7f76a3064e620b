import { expect, it } from 'vitest'
import { buildShareTable, toRows } from './share-table.ts'

const files = [
  { fid: 'f1', file_name: '=HYPERLINK("https://bad.test","点我").csv' },
  { fid: 'f2', file_name: '湖, 夏天.jpg' },
  { fid: 'f3', file_name: '坏.txt' },
  { fid: 'f4', file_name: '更坏.txt' },
]
const made = (pwd_id: string) => ({
  code: 0,
  data: { pwd_id, share_url: `https://pan.test/s/${pwd_id}`, passcode: 'k9Xz', path_info: '-相册' },
})

it('lists failures first, and writes no field that a spreadsheet would run as a formula', () => {
  const rows = toRows(files, { f1: made('a'), f2: made('b'), f3: { code: 41002 } }, Date.UTC(2026, 0, 2))
  expect(rows.map(({ file, isSuccess }) => [file.fid, isSuccess])).toEqual([
    ['f4', false],
    ['f3', false],
    ['f1', true],
    ['f2', true],
  ])
  const table = buildShareTable(rows, 'c1')
  expect(table).toMatch(/^\uFEFF创建分享状态,/)
  expect(table).toContain(`\n失败,,坏.txt,,,${rows[0]!.createAt}\n`)
  expect(table).toContain(`\n成功,'-相册,"'=HYPERLINK(""https://bad.test"",""点我"").csv","我用`)
  expect(table).toContain('https://pan.test/s/b?chkey=c1",k9Xz,')
  expect(table).toContain(',"湖, 夏天.jpg",')
})
