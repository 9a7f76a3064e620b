import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { shell } from '#shell/page'
import type { FolderEntry } from '../page/types.ts'

interface Folder {
  readonly path: string
  readonly entries: readonly FolderEntry[]
  readonly state: 'reading' | 'read' | { readonly error: string }
}

/** The entries of a folder. In a large folder, the first ones appear at once, and the others follow. */
export function useFolder(path: string, turn: number): Folder {
  const [folder, setFolder] = useState<Folder>({ path, entries: [], state: 'reading' })
  // biome-ignore lint/correctness/useExhaustiveDependencies(turn): a new turn reads the same folder again
  useEffect(() => {
    let current = true
    let shown = 0
    const found: FolderEntry[] = []
    setFolder(old => (old.path === path ? old : { path, entries: [], state: 'reading' }))
    const collect = (batch: readonly FolderEntry[]) => {
      for (const entry of batch) found.push(entry)
      // Each update sorts all entries found so far. So the next update waits until the list is 30 % longer.
      if (!current || found.length < shown * 1.3) return
      const first = shown === 0
      shown = found.length
      const show = () =>
        setFolder(old => (old.state === 'reading' ? { path, entries: [...found], state: 'reading' } : old))
      // Without `flushSync`, React would draw the first rows only after the last batch.
      if (first) flushSync(show)
      else show()
    }
    shell.files.list(path, collect).then(
      entries => current && setFolder({ path, entries, state: 'read' }),
      error => current && setFolder({ path, entries: [], state: { error: folderError(error) } }),
    )
    return () => {
      current = false
    }
  }, [path, turn])
  return folder.path === path ? folder : { path, entries: [], state: 'reading' }
}

function folderError(error: { code?: string; message: string }): string {
  switch (error.code) {
    case 'EACCES':
    case 'EPERM':
      return '没有权限打开此文件夹'
    case 'ENOENT':
      return '此文件夹不存在，可能已被移走或删除'
    case 'ENOTDIR':
      return '这不是一个文件夹'
    default:
      return `无法打开此文件夹（${error.code ?? error.message}）`
  }
}

export function createError(error: { code?: string; message: string }): string {
  switch (error.code) {
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return '没有权限在这里新建文件夹'
    case 'ENOSPC':
      return '磁盘空间不足'
    case 'ENAMETOOLONG':
      return '名称太长'
    default:
      return `无法新建文件夹（${error.code ?? error.message}）`
  }
}
