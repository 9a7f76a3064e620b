import { clsx } from 'clsx'
import { useVipDisplayInfo } from '../members/vip-display-info.ts'
import './base-progress-bar.css'

interface BaseProgressBarProps {
  /** "42.5%" */
  readonly progress: string
  readonly height?: number
  readonly className?: string
}

/** A thin bar in the colours of the user's tier. */
export function BaseProgressBar({ progress, height, className }: BaseProgressBarProps) {
  const { vipCls } = useVipDisplayInfo()
  return (
    <div className={clsx('base-progress-bar', vipCls, className)} style={{ height }}>
      <div className="bar-inner" style={{ width: progress }} />
    </div>
  )
}
