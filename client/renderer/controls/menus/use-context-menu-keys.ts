import { useEffect } from 'react'

/** Gives the keyboard focus to a context menu that has just opened. */
export function useContextMenuKeys(isOpen: boolean): void {
  useEffect(() => {
    if (!isOpen) return
    // Wait for the next frame, since the kit shows the menu after this effect.
    const frame = requestAnimationFrame(() => {
      const menu = document.querySelector<HTMLElement>('.contextmenu:not(.ant-dropdown-hidden) [role=menu]')
      menu?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [isOpen])
}
