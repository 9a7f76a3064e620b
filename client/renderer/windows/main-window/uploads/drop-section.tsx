import { type DragEvent, type ReactNode, useState } from 'react'
import { DraggingMask } from '../../../controls/drop/dragging-mask.tsx'
import { holdsFiles, takeDropped } from '../../../controls/drop/dropped-files.ts'
import { openUploadModal } from './upload-requests.ts'

interface DropSectionProps {
  readonly className: string
  /** Without it a dialog asks where they go. */
  readonly onPaths?: ((paths: readonly string[]) => unknown) | undefined
  /** Covers the screen while files are over it; yes unless said. */
  readonly hasMask?: boolean
  readonly children: ReactNode
}

const askWhere = (filePaths: readonly string[]) =>
  openUploadModal({ filePaths, isDefault: true, source: 'upload_drag' })

/** A screen that takes files of this computer wherever they are dropped on it. */
export function DropSection({ className, onPaths = askWhere, hasMask = true, children }: DropSectionProps) {
  const [isOver, setOver] = useState(false)

  function over(event: DragEvent) {
    if (!holdsFiles(event)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    setOver(true)
  }
  function leave({ currentTarget, relatedTarget }: DragEvent) {
    // From one part of the screen to another is not out of it.
    if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false)
  }
  function drop(event: DragEvent) {
    if (!holdsFiles(event)) return
    event.preventDefault()
    void takeDropped(event.dataTransfer.files, onPaths)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: buttons and the clipboard do the same without a pointer.
    <section
      className={className}
      onDragEnter={over}
      onDragOver={over}
      onDragLeave={leave}
      // Also when something inside keeps the files for itself.
      onDropCapture={() => setOver(false)}
      onDrop={drop}
    >
      {children}
      {hasMask && <DraggingMask isDragging={isOver} />}
    </section>
  )
}

/** For the transfers. */
export function DropPanel({ children }: { readonly children: ReactNode }) {
  return <DropSection className="section-main panel-container">{children}</DropSection>
}
