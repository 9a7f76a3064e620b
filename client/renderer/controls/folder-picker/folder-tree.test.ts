import { expect, it } from 'vitest'
import { describePath, emptyTree, ROOT, withFolders, withNewFolder } from './folder-tree.ts'

it('describes the path to a folder, even if its name contains special characters', () => {
  const folder = { fid: 'a', name: 'a/b-c', parent: ROOT, hasSubDirs: true }
  const tree = withNewFolder(withFolders(emptyTree(), ROOT, [folder]), 'a', 'n', '100%')
  expect(describePath(tree, ROOT)).toEqual({
    fid: '0',
    pathInfos: [],
    fullPath: '/list/all',
    pathName: '我的文件',
  })
  expect(describePath(tree, 'a').fullPath).toBe('/list/all/a-a*100b*101c')
  expect(describePath(tree, 'n')).toMatchObject({
    pathInfos: [
      { fid: 'a', name: 'a/b-c' },
      { fid: 'n', name: '100%' },
    ],
    pathName: '我的文件/a/b-c/100%',
  })
})
