import { clsx } from 'clsx'
import type { ReactNode } from 'react'
import './view-mode-switch.css'

export interface ViewOption {
  readonly value: 'list' | 'view'
  readonly title: string
  readonly disable?: boolean
  readonly onChange: (value: ViewOption['value']) => void
}

interface ViewModeSwitchProps {
  readonly options: readonly ViewOption[]
  readonly viewType: ViewOption['value']
  readonly className?: string
}

/** Between rows and thumbnails. */
export function ViewModeSwitch({ options, viewType, className }: ViewModeSwitchProps): ReactNode {
  const shown = Math.max(
    0,
    options.findIndex(({ value }) => value === viewType),
  )
  if (options.length === 0) return null
  return (
    <div className={clsx('segmented-wrap', className)}>
      <div className="segmented-default-bg view-type" style={{ transform: `translateX(${shown * 100}%)` }} />
      {options.map(({ value, title, disable = false, onChange }) => (
        <button
          key={value}
          type="button"
          title={title}
          aria-pressed={value === viewType}
          className={clsx(
            'segmented-item item-child view-type',
            value,
            value === viewType && 'active',
            disable && 'disabled-style',
          )}
          disabled={disable}
          onClick={() => onChange(value)}
        />
      ))}
    </div>
  )
}
