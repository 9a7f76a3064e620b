import { Emitter } from '#shared/emitter.ts'
import type { CashierProduct } from './products.ts'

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

/** How the inner screens of the cashier, and its host, talk to the panel around them. */
export const pageEvents = new Emitter<Payloads>((error, name) => console.error('[cashier]', name, error))

export const dispatchPageOpen = (request: OpenRequest) => pageEvents.emit('OPEN', { ...request })
export const dispatchPageClose = (reason: string) => pageEvents.emit('CLOSE', reason)
export const dispatchPayResult = (result: PayResult) => pageEvents.emit('PAY_RESULT', result)
export const dispatchInitEvt = (info: Payloads['BIZ_INITED']) => pageEvents.emit('BIZ_INITED', info)

/** An empty message shows nothing. */
export function Toast(message: string, type: CashierToast['type'] = 'warning'): void {
  if (message) pageEvents.emit('SHOW_TOAST', { toast: { type, message } })
}
