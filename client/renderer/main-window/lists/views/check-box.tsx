import { clsx } from 'clsx'

interface CheckBoxProps {
  readonly label: string
  readonly isTicked: boolean
  readonly isPartly?: boolean
  readonly className?: string
  /** Boxes of rows leave it to the list. */
  readonly onTick?: () => void
}

/** Plain, since hundreds of them pass by in a second. A click on it leaves the focus where it is. */
export function CheckBox({ label, isTicked, isPartly = false, className, onTick }: CheckBoxProps) {
  return (
    <button
      type="button"
      aria-pressed={isPartly ? 'mixed' : isTicked}
      aria-label={label}
      tabIndex={-1}
      className={clsx('check-btn', isTicked && 'checked', isPartly && 'partly', className)}
      onMouseDown={event => event.preventDefault()}
      onClick={onTick}
    />
  )
}
