import { toast } from '../../foundation/toast.ts'

export interface PayPanelRequest {
  /** Where the wish to buy arose: "homepage", "homepage_top", "space_home_right" … */
  readonly entry: string
}

export function openPayPanel(_request: PayPanelRequest): void {
  toast.error('暂不支持购买会员')
}
