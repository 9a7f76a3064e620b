import { clsx } from 'clsx'
import { useEffect, useState } from 'react'
import { toast } from '../../foundation/toast.ts'

const MS_PER_CENT = 10

interface SaveProgressProps {
  /** From 0 to 100. */
  readonly progress: number
  readonly className: string
}

/** A progress bar in place of the clicked button. When `progress` changes, the bar moves smoothly to the new value. */
export function SaveProgress({ progress, className }: SaveProgressProps) {
  const rate = Math.round(Math.min(100, Math.max(0, progress)) * 10) / 10
  const [shown, setShown] = useState(0)
  useEffect(() => {
    let last = performance.now()
    let frame = requestAnimationFrame(function move(now) {
      const step = (now - last) / MS_PER_CENT
      last = now
      setShown(before => (before < rate ? Math.min(rate, before + step) : Math.max(rate, before - step)))
      frame = requestAnimationFrame(move)
    })
    const stop = setTimeout(() => cancelAnimationFrame(frame), 100 * MS_PER_CENT + 100)
    return () => {
      clearTimeout(stop)
      cancelAnimationFrame(frame)
    }
  }, [rate])
  return (
    <button
      type="button"
      className={clsx('save-progress', className)}
      onClick={() => toast.warning('资源加载中，稍等一会')}
    >
      <span className="save-progress-fill" style={{ width: `${shown}%` }} />
      <span className="save-progress-text">资源加载中 {rate}%</span>
    </button>
  )
}
