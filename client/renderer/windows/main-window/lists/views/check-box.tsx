import { clsx } from 'clsx'
import type { MouseEvent } from 'react'

interface CheckBoxProps {
  readonly label: string
  readonly isTicked: boolean
  readonly isPartly?: boolean
  readonly className?: string
  /** Boxes of rows leave it to the list. */
  readonly onTick?: () => void
}

/** A click on a box leaves the focus where it is; only who writes a name is done with it. */
function keepFocus(event: MouseEvent): void {
  event.preventDefault()
  const { activeElement } = document
  if (activeElement instanceof HTMLInputElement) activeElement.blur()
}

/** Plain, since hundreds of them pass by in a second. */
export function CheckBox({ label, isTicked, isPartly = false, className, onTick }: CheckBoxProps) {
  return (
    <button
      type="button"
      aria-pressed={isPartly ? 'mixed' : isTicked}
      aria-label={label}
      tabIndex={-1}
      className={clsx('check-btn', isTicked && 'checked', isPartly && 'partly', className)}
      onMouseDown={keepFocus}
      onClick={onTick}
    />
  )
}
