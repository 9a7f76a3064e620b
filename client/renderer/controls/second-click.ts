/** A double click is one answer: by its second click, something else may stand under the pointer. */
export const isSecondClick = ({ detail }: { readonly detail: number }): boolean => detail === 2
