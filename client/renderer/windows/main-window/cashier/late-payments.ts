import { dispatch } from '../../../store/index.ts'

/** As long as an order can be paid. */
const PATIENCE_MS = 5 * 60_000
const PAUSE_MS = 10_000
/** Outlives a page that is loaded anew. */
const KEY = 'cashier:payment-expected-until'
/** He comes back to the window, or has held only the phone and takes the mouse again. */
const SIGNS = ['focus', 'pointermove', 'visibilitychange'] as const

let end = () => {}

/** A code has been shown that a phone can pay. */
export function expectPayment(): void {
  sessionStorage.setItem(KEY, String(Date.now() + PATIENCE_MS))
}

/**
 * The cashier no longer asks whether the user has paid, though he may be confirming it on his phone, and the service may
 * know of a payment before it knows the member: his membership is asked for when he returns to the window.
 */
export function followPayments(): void {
  end()
  const left = Number(sessionStorage.getItem(KEY)) - Date.now()
  if (!(left > 0)) return
  let last = performance.now()
  const ask = ({ type }: Event) => {
    const isSoon = type === 'pointermove' && performance.now() - last < PAUSE_MS
    if (isSoon || document.visibilityState !== 'visible') return
    last = performance.now()
    void dispatch.user.fetchMemberInfo()
  }
  const timer = setTimeout(() => end(), left)
  for (const sign of SIGNS) addEventListener(sign, ask)
  end = () => {
    clearTimeout(timer)
    for (const sign of SIGNS) removeEventListener(sign, ask)
  }
}
