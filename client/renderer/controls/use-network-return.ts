import { useEffect, useEffectEvent } from 'react'

/** Calls `load` each time the network comes back, until the component is removed from the page. */
export function useNetworkReturn(load: () => unknown): void {
  const onReturn = useEffectEvent(load)
  useEffect(() => {
    const listen = () => void onReturn()
    addEventListener('online', listen)
    return () => removeEventListener('online', listen)
  }, [])
}
