import { clsx } from 'clsx'
import { useState } from 'react'
import './drop-bottom.css'
import { holdsFiles } from '../../../controls/drop/dropped-files.ts'

/** Below the rows of a folder: says that files can be dropped here. The screen around takes them. */
export function DropBottom() {
  const [isOver, setOver] = useState(false)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only shows that a drop will be taken.
    <div
      className={clsx('drag-bottom', isOver && 'enter')}
      onDragEnter={event => setOver(holdsFiles(event))}
      onDragLeave={({ currentTarget, relatedTarget }) =>
        !currentTarget.contains(relatedTarget as Node | null) && setOver(false)
      }
      onDrop={() => setOver(false)}
    >
      <span className="drag-bottom-icon" />
      <span className="drag-bottom-btext">拖拽/粘贴</span>
      <span className="drag-bottom-gtext">到空白处上传文件</span>
    </div>
  )
}
