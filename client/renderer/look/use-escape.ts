import { useEffect, useEffectEvent } from 'react'

const OPEN = '[role=dialog], [aria-haspopup][aria-expanded=true], :is(dialog, select):open'

/**
 * Makes Esc close a small window, as the close button does. If a dialog or menu is open in the window, Esc closes only
 * that dialog or menu.
 */
export function useEscape(close: () => void): void {
  const closeNow = useEffectEvent(close)
  useEffect(() => {
    // This must run before an open dialog handles the key and closes, so listen in the capture phase. Otherwise the
    // same key press would close both the dialog and the window.
    const onKeyDown = ({ key, isComposing }: KeyboardEvent) => {
      if (key !== 'Escape' || isComposing) return
      const open = [...document.querySelectorAll(OPEN)]
      if (!open.some(element => element.checkVisibility())) closeNow()
    }
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])
}
