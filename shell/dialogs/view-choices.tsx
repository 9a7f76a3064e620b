import type { FilesJob } from './jobs.ts'

interface ViewChoicesProps {
  readonly filters: FilesJob['filters']
  readonly filter: number
  readonly hidden: boolean
  readonly onFilter: (filter: number) => void
  readonly onHidden: (hidden: boolean) => void
}

/** The controls that decide which entries of a folder are shown. */
export function ViewChoices({ filters, filter, hidden, onFilter, onHidden }: ViewChoicesProps) {
  return (
    <>
      <label className="check">
        <input type="checkbox" checked={hidden} onChange={event => onHidden(event.target.checked)} />
        显示隐藏文件
      </label>
      {filters.length > 0 && (
        <select aria-label="文件类型" value={filter} onChange={event => onFilter(Number(event.target.value))}>
          {filters.map(({ name, extensions }, index) => (
            <option key={name} value={index}>
              {name}
              {extensions.includes('*') ? '' : ` (${extensions.map(one => `*.${one}`).join(', ')})`}
            </option>
          ))}
        </select>
      )}
    </>
  )
}
