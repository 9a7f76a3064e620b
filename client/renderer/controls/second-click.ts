/**
 * Whether a click is the second click of a double click. It should be ignored, since something else may lie under the
 * pointer by then.
 */
export const isSecondClick = ({ detail }: { readonly detail: number }): boolean => detail === 2
