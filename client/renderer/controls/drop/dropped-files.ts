import type { DragEvent } from 'react'
import { uploadSwitch } from '#shared/request/index.ts'
import { shell } from '#shell/page'
import { toast } from '../../foundation/toast.ts'

/** Whether the user drags files from this computer. Dragged text and dragged rows of a list don't count. */
export const holdsFiles = ({ dataTransfer }: Pick<DragEvent, 'dataTransfer'>) =>
  dataTransfer.types.includes('Files')

/** Passes the paths of the dropped files and folders to `use`. While a dialog is open, dropped files are ignored. */
export async function takeDropped(
  files: Iterable<File>,
  use: (paths: readonly string[]) => unknown,
): Promise<void> {
  // Copy the list now, since the event keeps its files only until its listeners have returned.
  const dropped = [...files]
  if (!uploadSwitch.canUseUpload) return
  const paths = await shell.localPaths(dropped).catch(error => {
    console.error('[upload] could not find the paths of the dropped files', error)
    return []
  })
  if (paths.length > 0) await use(paths)
  else toast.error('读取文件信息时遇到意外，请尝试其他方式进行上传')
}

/** Blocks drops everywhere else. Otherwise the browser would replace the window's page by the dropped file or link. */
export function refuseOtherDrops(): void {
  const isOpened = ({ dataTransfer, target }: globalThis.DragEvent) => {
    const types = dataTransfer?.types ?? []
    const isField = target instanceof Element && target.matches('input, textarea')
    return types.includes('Files') || (types.includes('text/uri-list') && !isField)
  }
  addEventListener('dragover', event => {
    if (event.defaultPrevented || !isOpened(event)) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'none'
  })
  addEventListener('drop', event => isOpened(event) && event.preventDefault())
}
