import { type DragEvent, useState } from 'react'
import { holdsFiles, takeDropped } from '../../controls/drop/dropped-files.ts'
import { bridge } from '../../foundation/bridge.ts'

/** Files that are dropped here go to the upload dialog of the main window. `tell` hears whether some are held over it. */
export function useFileDrop(tell: (isOver: boolean) => void) {
  const [isOver, setOver] = useState(false)

  function change(now: boolean) {
    if (now === isOver) return
    setOver(now)
    tell(now)
  }
  function hold(event: DragEvent) {
    if (!holdsFiles(event)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    change(true)
  }
  return {
    isOver,
    handlers: {
      onDragEnter: hold,
      onDragOver: hold,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) change(false)
      },
      onDrop(event: DragEvent) {
        event.preventDefault()
        if (!holdsFiles(event)) return
        change(false)
        void takeDropped(event.dataTransfer.files, filePaths => {
          bridge.browser.startUpload({ filePaths, isDefault: true, source: 'noticebal' })
          return bridge.biz.focusMainWin()
        })
      },
    },
  }
}
