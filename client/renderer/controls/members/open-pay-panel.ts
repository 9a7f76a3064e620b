import { Emitter } from '#shared/emitter.ts'
import { toast } from '../../foundation/toast.ts'

export interface PayPanelRequest {
  /** Where the wish to buy arose: "homepage", "homepage_top", "space_home_right" … */
  readonly entry: string
  /** The place within it. */
  readonly entry_source?: string | undefined
  /** The tier that would help: "Z_VIP"; else it is the next one. */
  readonly hopeTab?: string | undefined
  /** What stands in the user's way, where he didn't ask to buy anything. */
  readonly reason?: string
}

/** Heard by the cashier of the main window. */
export const payEvent = new Emitter<{ showPanel: PayPanelRequest }>()

export function openPayPanel(request: PayPanelRequest): void {
  if (request.reason) toast.warning(request.reason)
  payEvent.emit('showPanel', request)
}
