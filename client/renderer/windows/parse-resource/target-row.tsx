import type { ReactNode } from 'react'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getIconByType } from '../../icons/file-icons.ts'

interface TargetRowProps {
  readonly title: string
  /** The path of the target folder, as the row shows it. */
  readonly path: string
  readonly disabled: boolean
  /** A short text that says why the user might choose this target. */
  readonly label: string
  readonly onChange: () => void
  readonly children: ReactNode
}

/** A row with a target folder, and with a button that saves or downloads the chosen files into this folder. */
export function TargetRow({ title, path, disabled, label, onChange, children }: TargetRowProps) {
  return (
    <div className="target-row">
      <span className="target-title">{title}</span>
      <button type="button" className="target-folder" title={path} disabled={disabled} onClick={onChange}>
        <img src={getIconByType({ fileType: EFileTypeKey.FOLDER })} alt="" />
        <span>{path || '选择文件夹'}</span>
        <span className="target-change">更改</span>
      </button>
      {children}
      <span className="target-label">{label}</span>
    </div>
  )
}
