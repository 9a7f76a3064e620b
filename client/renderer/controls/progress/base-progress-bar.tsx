import { clsx } from 'clsx'
import './base-progress-bar.css'

interface BaseProgressBarProps {
  /** For example "42.5%". */
  readonly progress: string
  readonly height?: number
  /** The class of the user's tier gives the bar the colours of that tier. */
  readonly className?: string
}

export function BaseProgressBar({ progress, height, className }: BaseProgressBarProps) {
  return (
    <div className={clsx('base-progress-bar', className)} style={{ height }}>
      <div className="bar-inner" style={{ width: progress }} />
    </div>
  )
}
