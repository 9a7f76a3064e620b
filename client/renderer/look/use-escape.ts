import { useEffect, useEffectEvent } from 'react'

const OPEN = '[role=dialog], [aria-haspopup][aria-expanded=true], :is(dialog, select):open'

/** Lets Esc close a small window, like its cross. If a dialog or menu is open in the window, Esc closes only that. */
export function useEscape(close: () => void): void {
  const closeNow = useEffectEvent(close)
  useEffect(() => {
    // Listen in the capture phase, while a dialog that closes at the same key is still open. Otherwise Escape would
    // close the window as well.
    const onKeyDown = ({ key, isComposing }: KeyboardEvent) => {
      if (key !== 'Escape' || isComposing) return
      const open = [...document.querySelectorAll(OPEN)]
      if (!open.some(element => element.checkVisibility())) closeNow()
    }
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])
}
