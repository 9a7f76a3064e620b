import { PARTNER_CHANNEL } from '#shared/app-channel.ts'
import { envConfig } from '#shared/env-config.ts'
import { shell } from '#shell/page'

/** The distribution channel through which this client was first installed. */
export function getAppChannel(): string {
  return shell.startRecord.appChannel || 'default'
}

/** The name by which the service chooses the products and coupons to offer in this client. */
export function getScene(): 'pc_brimo' | 'pc_main' {
  return envConfig.enableBrimoScene && getAppChannel() === PARTNER_CHANNEL ? 'pc_brimo' : 'pc_main'
}
