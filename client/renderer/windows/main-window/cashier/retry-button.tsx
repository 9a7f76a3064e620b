import { useState } from 'react'
import { useNetworkReturn } from '../../../controls/use-network-return.ts'
import { rootStoreInstance } from './cashier-store.ts'

interface RetryButtonProps {
  /** The memberships are loaded, too. */
  readonly withUser: boolean
}

/** Loads products and prices anew, and with them the code: at a click, or when the network is back. */
export function RetryButton({ withUser }: RetryButtonProps) {
  const [isLoading, setIsLoading] = useState(false)
  async function retry() {
    setIsLoading(true)
    await rootStoreInstance.dispatch.app.init(withUser)
    setIsLoading(false)
  }
  useNetworkReturn(retry)
  return (
    <button type="button" className="cashier-retry" disabled={isLoading} onClick={retry}>
      重试
    </button>
  )
}
