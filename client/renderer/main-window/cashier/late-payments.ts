import { dispatch } from '../../store/index.ts'

/** As long as an order can be paid. */
const PATIENCE_MS = 5 * 60_000

let end = () => {}

/**
 * The user has closed the cashier, perhaps to confirm on his phone. His membership is asked for whenever he comes back
 * to the window.
 */
export function followPayments(): void {
  end()
  const ask = () => {
    if (document.visibilityState === 'visible') void dispatch.user.fetchMemberInfo()
  }
  const timer = setTimeout(() => end(), PATIENCE_MS)
  addEventListener('focus', ask)
  document.addEventListener('visibilitychange', ask)
  end = () => {
    clearTimeout(timer)
    removeEventListener('focus', ask)
    document.removeEventListener('visibilitychange', ask)
  }
}
