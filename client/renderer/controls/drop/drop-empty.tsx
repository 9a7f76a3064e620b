import { Button } from 'antd'
import { clsx } from 'clsx'
import { type DragEvent, useState } from 'react'
import picture from '../../pictures/drop/empty.svg'
import './drop-empty.css'

interface DropEmptyProps {
  readonly onDropFiles: (files: FileList) => void
  readonly onUpload: () => void
}

/** Fills an empty list, and invites the user to drop files there. */
export function DropEmpty({ onDropFiles, onUpload }: DropEmptyProps) {
  const [isOver, setOver] = useState(false)

  function leave({ currentTarget, relatedTarget }: DragEvent) {
    // Moving onto the text or the picture doesn't count as leaving the area.
    if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false)
  }

  function drop(event: DragEvent) {
    event.preventDefault()
    event.stopPropagation()
    setOver(false)
    onDropFiles(event.dataTransfer.files)
  }

  return (
    <div className="list-all-empty">
      <section
        aria-label="拖拽到此处上传"
        className={clsx('list-all-empty-container', isOver && 'enter')}
        onDragEnter={() => setOver(true)}
        onDragOver={event => event.preventDefault()}
        onDragLeave={leave}
        onDrop={drop}
      >
        <img className="all-empty-box" src={picture} alt="" />
        <div className="all-empty-text">
          <span className="all-empty-blacktext">拖拽/粘贴</span>
          <span className="all-empty-graytext">到空白处上传文件</span>
          <div className="all-empty-graytext all-empty-or">或</div>
          <Button type="primary" className="all-empty-upload-btn" onClick={onUpload}>
            <span className="all-empty-upload-icon" />
            上传文件
          </Button>
        </div>
      </section>
    </div>
  )
}
