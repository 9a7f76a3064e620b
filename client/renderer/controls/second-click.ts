import type { MouseEvent } from 'react'

/**
 * Whether a click is the second click of a double click. It should be ignored, since something else may lie under the
 * pointer by then.
 */
export const isSecondClick = ({ detail }: { readonly detail: number }): boolean => detail === 2

/**
 * Handlers for a button that several quick clicks press only once. The first click may open a text field, such as the
 * name of a new folder. The other clicks don't take the focus from this field.
 */
export const pressOnce = (press: () => unknown) => ({
  onMouseDown: (event: MouseEvent) => event.detail > 1 && event.preventDefault(),
  onClick: (event: MouseEvent) => event.detail > 1 || void press(),
})
