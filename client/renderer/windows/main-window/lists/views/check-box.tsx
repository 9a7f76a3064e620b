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

/**
 * Keeps a click on a check box from moving the keyboard focus there. If the user is editing a name, the text field must
 * still lose the focus, since that ends the editing.
 */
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
