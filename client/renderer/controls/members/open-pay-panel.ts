import { Emitter } from '#shared/emitter.ts'
import { toast } from '../../foundation/toast.ts'

export interface PayPanelRequest {
  /** From where the payment dialog is opened: "homepage", "homepage_top", "space_home_right" … */
  readonly entry: string
  /** Which button opened the payment dialog, if several buttons have the same `entry`. */
  readonly entry_source?: string | undefined
  /** The tier that the payment dialog shows first, such as "Z_VIP". By default, this is the next tier for the user. */
  readonly hopeTab?: string | undefined
  /** Why the payment dialog opens, if the user didn't ask to buy anything. */
  readonly reason?: string
}

/** Asks the main window's payment dialog to open. */
export const payEvent = new Emitter<{ showPanel: PayPanelRequest }>()

export function openPayPanel(request: PayPanelRequest): void {
  if (request.reason) toast.warning(request.reason)
  payEvent.emit('showPanel', request)
}
