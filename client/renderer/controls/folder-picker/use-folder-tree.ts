import { useRef, useState } from 'react'
import { emptyTree, type FolderTree, fetchFolders, ROOT, withFolders } from './folder-tree.ts'

export interface ChosenFolder {
  readonly pathName: string
  readonly folderFid: string
}

/** The folders that are known so far. */
export function useFolderTree(first: ChosenFolder | undefined, hideFids: readonly string[] | undefined) {
  const [tree, setTree] = useState(() => startTree(first))
  const latest = useRef(tree)
  const loads = useRef(new Map<string, Promise<void>>())

  /** Changes the tree at once, so that requests that are still running see the change, too. */
  function change(apply: (before: FolderTree) => FolderTree) {
    latest.current = apply(latest.current)
    setTree(latest.current)
  }

  /** Loads the subfolders of a folder only once, even if several callers ask for them. */
  function load(fid: string): Promise<void> {
    if (latest.current.get(fid)?.children) return Promise.resolve()
    const running = loads.current.get(fid)
    if (running) return running
    const started = fetchFolders(fid)
      .then(folders => {
        const shown = folders.filter(folder => !hideFids?.includes(folder.fid))
        change(before => withFolders(before, fid, shown))
      })
      .finally(() => loads.current.delete(fid))
    loads.current.set(fid, started)
    return started
  }

  return { tree, latest, change, load }
}

/**
 * Adds the preselected folder to an empty tree, so that the folder's name is known before the folders are loaded. This
 * is only possible if the folder lies directly in the root.
 */
function startTree(chosen: ChosenFolder | undefined): FolderTree {
  const tree = emptyTree()
  const [, name, ...deeper] = chosen?.pathName.split('/') ?? []
  if (!chosen || name === undefined || deeper.length > 0) return tree
  return new Map(tree).set(chosen.folderFid, { fid: chosen.folderFid, name, parent: ROOT, hasSubDirs: false })
}
