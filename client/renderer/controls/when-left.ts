/**
 * Calls `leave` when the pointer leaves an element. Pass the result as the element's `ref`. React's `onPointerLeave`
 * isn't called if the part under the pointer was removed from the page meanwhile, like the progress bar of a finished
 * task.
 */
export const whenLeft = (leave: () => void) => (element: HTMLElement | null) => {
  element?.addEventListener('pointerleave', leave)
  return () => element?.removeEventListener('pointerleave', leave)
}
