import { useRef } from 'react'

interface LongPressTriggerProps {
  readonly className?: string
  /** In ms. */
  readonly time?: number
  readonly action: () => void
}

/** A place that nobody finds by chance: it acts when the pointer has been held down on it. */
export function LongPressTrigger({ className, time = 5000, action }: LongPressTriggerProps) {
  const pressedAt = useRef(Number.POSITIVE_INFINITY)
  return (
    <div
      aria-hidden="true"
      className={className}
      onPointerDown={() => {
        pressedAt.current = performance.now()
      }}
      onPointerUp={() => {
        if (performance.now() - pressedAt.current > time) action()
        pressedAt.current = Number.POSITIVE_INFINITY
      }}
    />
  )
}
