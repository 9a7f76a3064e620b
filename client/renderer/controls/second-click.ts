import type { MouseEvent } from 'react'

/**
 * Whether a click is the second click of a double click. It should be ignored, since something else may lie under the
 * pointer by then.
 */
export const isSecondClick = ({ detail }: { readonly detail: number }): boolean => detail === 2

/**
 * Handlers for a button after which the user types something, such as the name of a new folder. Several quick clicks
 * press the button only once, and don't take the focus from the text field.
 */
export const pressOnce = (press: () => unknown) => ({
  onMouseDown: (event: MouseEvent) => event.detail > 1 && event.preventDefault(),
  onClick: (event: MouseEvent) => event.detail > 1 || void press(),
})
