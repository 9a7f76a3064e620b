import { clsx } from 'clsx'
import type { MouseEvent } from 'react'

interface CheckBoxProps {
  readonly label: string
  readonly isTicked: boolean
  readonly isPartly?: boolean
  readonly className?: string
  /** Undefined for boxes in rows: the list itself handles all clicks on its rows. */
  readonly onTick?: () => void
}

/** A clicked check box doesn't get the keyboard focus. But a text field loses it, which ends the editing of a name. */
function keepFocus(event: MouseEvent): void {
  event.preventDefault()
  const { activeElement } = document
  if (activeElement instanceof HTMLInputElement) activeElement.blur()
}

/**
 * A box to tick. Ant Design's own box would be too slow here: hundreds of boxes appear in a second while the user
 * scrolls.
 */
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
