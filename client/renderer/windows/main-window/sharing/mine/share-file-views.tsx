import { clsx } from 'clsx'
import { useMemo } from 'react'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getFileTypeKey, isFolderFile } from '#shared/file-types/type-key.ts'
import { formatLocalField, spelledName } from '#shared/formats/texts.ts'
import type { DriveFile } from '../../../../api/drive-file.ts'
import { LazyPicture } from '../../../../controls/files/lazy-picture.tsx'
import { getFileIcon, getHighQualityThumbnail } from '../../../../icons/file-icons.ts'

interface ViewProps {
  readonly files: readonly DriveFile[]
  readonly onOpen: (file: DriveFile) => void
}

/** The file's thumbnail. If there is none, or if its content is forbidden, the file's icon. */
function ThumbImage({ file, className }: { readonly file: DriveFile; readonly className: string }) {
  const [picture, icon] = useMemo(
    () => [getHighQualityThumbnail(file), getFileIcon(file, { ignoreThumbnail: true })],
    [file],
  )
  return (
    <LazyPicture
      src={picture}
      fallback={icon}
      className={className}
      onFail={() => console.warn('[Thumb]预览图加载失败 src [%s]', picture)}
    />
  )
}

const sizeOf = (file: DriveFile) => formatLocalField('size', file) || '-'

export function ShareTable({ files, onOpen }: ViewProps) {
  return (
    <div className="share-detail-table">
      <div className="share-detail-head">
        <span>文件名</span>
        <span>文件大小</span>
      </div>
      {files.map(file => (
        <button
          key={file.fid}
          type="button"
          className={clsx('share-detail-row', isFolderFile(file) && 'is-folder')}
          onClick={() => onOpen(file)}
        >
          <ThumbImage file={file} className="share-detail-thumb" />
          <span className="share-detail-name" title={spelledName(file.file_name)}>
            {spelledName(file.file_name)}
          </span>
          <span className="share-detail-size">{sizeOf(file)}</span>
        </button>
      ))}
    </div>
  )
}

export function ShareGridList({ files, onOpen }: ViewProps) {
  return (
    <div className="share-detail-grid">
      {files.map(file => (
        <button
          key={file.fid}
          type="button"
          className="grid-item"
          data-row-key={file.fid}
          title={tipOf(file)}
          onClick={() => onOpen(file)}
        >
          <span className="grid-thumb">
            <ThumbImage file={file} className="grid-picture" />
            {getFileTypeKey(file) === EFileTypeKey.VIDEO && <span className="grid-play" />}
          </span>
          <span className="grid-name">{spelledName(file.file_name)}</span>
        </button>
      ))}
    </div>
  )
}

function tipOf(file: DriveFile): string {
  return `名称：${spelledName(file.file_name)}\n大小：${sizeOf(file)}\n修改时间：${formatLocalField('updated_at', file)}`
}
