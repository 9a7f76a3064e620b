import type { ReactNode } from 'react'
import { uploadFromEmptyPage } from '../../uploads/empty-folder.tsx'

interface EmptyListProps {
  readonly picture: string
  readonly text: ReactNode
}

export function EmptyList({ picture, text }: EmptyListProps) {
  return (
    <>
      <img src={picture} alt="" />
      <div className="table-empty-txt">{text}</div>
    </>
  )
}

/** Shown in an empty list to which the user can upload files. */
export function EmptyUploadList({ picture }: Pick<EmptyListProps, 'picture'>) {
  const text = (
    <>
      点击{' '}
      <button type="button" tabIndex={-1} onClick={uploadFromEmptyPage}>
        上传文件
      </button>{' '}
      添加
    </>
  )
  return <EmptyList picture={picture} text={text} />
}
