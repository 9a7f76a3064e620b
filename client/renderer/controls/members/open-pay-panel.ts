import { toast } from '../../foundation/toast.ts'

export interface PayPanelRequest {
  /** Where the wish to buy arose: "homepage", "homepage_top", "space_home_right" … */
  readonly entry: string
  /** The place within it. */
  readonly entry_source?: string
  /** What stands in the user's way, where he didn't ask to buy anything. */
  readonly reason?: string
}

export function openPayPanel({ reason = '暂不支持购买会员' }: PayPanelRequest): void {
  toast.error(reason)
}
