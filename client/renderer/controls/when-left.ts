/**
 * Returns a `ref` that calls `leave` when the pointer leaves its element. React's `onPointerLeave` isn't called if the
 * part under the pointer has been removed from the page.
 */
export const whenLeft = (leave: () => void) => (element: HTMLElement | null) => {
  element?.addEventListener('pointerleave', leave)
  return () => element?.removeEventListener('pointerleave', leave)
}
