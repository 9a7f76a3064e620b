import { clsx } from 'clsx'
import { spelledName } from '#shared/formats/texts.ts'
import './tab-title-label.css'

interface TabTitleLabelProps {
  readonly title: string
  readonly count?: number
  /** The open folder; the title leads back out of it. */
  readonly dirName?: string | undefined
  readonly onShowRoot?: () => void
  /** It stands by itself and not in a tab. */
  readonly isNotLabel?: boolean
}

/** Title of a tab or of a page, with the open folder. */
export function TabTitleLabel({ title, count, dirName, onShowRoot, isNotLabel = false }: TabTitleLabelProps) {
  const className = clsx('text-title', !isNotLabel && 'tab-item-label')
  return (
    <span className={clsx('title-text', dirName && 'limit')}>
      {dirName ? (
        <button type="button" className={className} onClick={onShowRoot}>
          {title}
        </button>
      ) : (
        <span className={className}>{title}</span>
      )}
      {dirName && (
        <span className="text-dir" title={spelledName(dirName)}>
          {spelledName(dirName)}
        </span>
      )}
      {count !== undefined && <span className="text-count">{count}</span>}
    </span>
  )
}
