import { useEffect, useEffectEvent } from 'react'

const OPEN = '[role=dialog], [aria-haspopup][aria-expanded=true], :is(dialog, select):open'

/** Esc closes a small window as its cross does. What is open in it comes first. */
export function useEscape(close: () => void): void {
  const closeNow = useEffectEvent(close)
  useEffect(() => {
    // Before the dialogs hear of it, which are gone then.
    const onKeyDown = ({ key, isComposing }: KeyboardEvent) => {
      if (key !== 'Escape' || isComposing) return
      const open = [...document.querySelectorAll(OPEN)]
      if (!open.some(element => element.checkVisibility())) closeNow()
    }
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])
}
