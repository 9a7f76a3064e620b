import { expect, it } from 'vitest'
import type { ParseReply } from '../../api/link-saving.ts'
import { choose, FileTree, isFolderNode, numbersBelow, pathTo } from './file-tree.ts'
import { buildParseView } from './resource.ts'

const file = (file_no: number, path: string, size = 1) => ({
  file_no,
  path,
  size,
  file_name: path.split('/').at(-1)!,
})
const tree = new FileTree([
  file(0, '影片/第1集.mp4', 10),
  file(1, '影片/字幕/第1集.srt'),
  file(2, '说明.txt'),
  file(3, '影片/第2集.MP4', 20),
  file(4, '../../x'),
])
const films = tree.root.folders.get('影片')!

it('puts files into folders, and keeps the order in which the service lists them', () => {
  const names = tree.root.rows.map(row =>
    isFolderNode(row) ? `${row.name}/${row.count}/${row.size}` : row.file_name,
  )
  expect(names).toEqual(['影片/3/31', '说明.txt', '../1/1'])
  expect(pathTo(films.folders.get('字幕')!).map(({ name }) => name)).toEqual(['影片', '字幕'])
  expect([...tree.byType]).toEqual([
    ['video', [0, 3]],
    ['captions', [1]],
  ])
})

it('shows files even if the service knows no path or name for them', () => {
  const files = [null, { file_no: 7, file_name: 'a.mp4', size: 1 }, { file_no: 8, path: null, size: 2 }]
  const view = buildParseView({ files } as unknown as ParseReply, { fid: 'f1' })!
  expect(numbersBelow(new FileTree(view.files!).root).sort()).toEqual([7, 8])
})

it('counts the selected files in each folder', () => {
  const chosen = choose(new Set([2]), numbersBelow(films), true)
  expect([...chosen].sort()).toEqual([0, 1, 2, 3])
  const counts = tree.countChosen(choose(chosen, [0], false))
  expect([counts.get(tree.root), counts.get(films), counts.get(films.folders.get('字幕')!)]).toEqual([
    3, 2, 1,
  ])
})
