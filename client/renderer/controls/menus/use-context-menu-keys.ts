import { useEffect } from 'react'

/** Gives the keyboard focus to a context menu when the menu opens. */
export function useContextMenuKeys(isOpen: boolean): void {
  useEffect(() => {
    if (!isOpen) return
    // The menu appears only after this effect, so wait for the next frame.
    const frame = requestAnimationFrame(() => {
      const menu = document.querySelector<HTMLElement>('.contextmenu:not(.ant-dropdown-hidden) [role=menu]')
      menu?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [isOpen])
}
