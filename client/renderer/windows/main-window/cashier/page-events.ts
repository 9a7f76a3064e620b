import type { CashierProduct } from './products.ts'

/** How the inner screens of the cashier, and its host, talk to the panel around them. */
const bizEventName = {
  OPEN: 'dvk_open',
  CLOSE: 'dvk_close',
  PAY_RESULT: 'dvk_pay_result',
  SHOW_TOAST: 'dvk_show_toast',
  BIZ_INITED: 'dvk_biz_inited',
} as const

export interface OpenRequest {
  /** Where the wish to buy arose. */
  readonly entry: string
  /** The place within it. */
  readonly entry_source?: string | undefined
  /** As analytics knows the entry, where that differs. */
  readonly logEntry?: string | undefined
  readonly source?: string | undefined
  /** Tiers to show first. */
  readonly tabOrder?: readonly string[] | undefined
}

export interface PayResult {
  readonly result: boolean
  readonly product: CashierProduct
  readonly isFvip: boolean
  readonly isZvip: boolean
  readonly isSvip: boolean
}

export interface CashierToast {
  readonly type: 'success' | 'warning' | 'error'
  readonly message: string
}

interface Payloads {
  OPEN: OpenRequest
  /** Why it closes. */
  CLOSE: string
  PAY_RESULT: PayResult
  SHOW_TOAST: { readonly toast: CashierToast }
  /** How long the first answers took, in ms. */
  BIZ_INITED: { readonly used: number }
}

function fire<Name extends keyof Payloads>(name: Name, detail: Payloads[Name]): void {
  document.dispatchEvent(new CustomEvent(bizEventName[name], { detail, bubbles: true }))
}

/** Returns what ends it. */
export function hear<Name extends keyof Payloads>(
  name: Name,
  listener: (payload: Payloads[Name]) => void,
): () => void {
  const hearEvent = (event: Event) => listener((event as CustomEvent<Payloads[Name]>).detail)
  window.addEventListener(bizEventName[name], hearEvent)
  return () => window.removeEventListener(bizEventName[name], hearEvent)
}

export const dispatchPageOpen = (request: OpenRequest) => fire('OPEN', { ...request })
export const dispatchPageClose = (reason: string) => fire('CLOSE', reason)
export const dispatchPayResult = (result: PayResult) => fire('PAY_RESULT', result)
export const dispatchInitEvt = (info: Payloads['BIZ_INITED']) => fire('BIZ_INITED', info)

/** An empty message shows nothing. */
export function Toast(message: string, type: CashierToast['type'] = 'warning'): void {
  if (message) fire('SHOW_TOAST', { toast: { type, message } })
}
