import { useEffect, useEffectEvent } from 'react'

/** Who goes to another window, such as the one that picks files, doesn't come back to an open menu. */
export function useCloseWithWindow(isOpen: boolean, close: () => void): void {
  const onBlur = useEffectEvent(close)
  useEffect(() => {
    if (!isOpen) return
    const leave = () => onBlur()
    addEventListener('blur', leave)
    return () => removeEventListener('blur', leave)
  }, [isOpen])
}
