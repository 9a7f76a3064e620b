import { PARTNER_CHANNEL } from '#shared/app-channel.ts'
import { envConfig } from '#shared/env-config.ts'
import { shell } from '#shell/page'

/** Through which offer this client was installed. */
export function getAppChannel(): string {
  return shell.startRecord.appChannel || 'default'
}

/** Which products and coupons are offered. */
export function getScene(): 'pc_brimo' | 'pc_main' {
  return envConfig.enableBrimoScene && getAppChannel() === PARTNER_CHANNEL ? 'pc_brimo' : 'pc_main'
}
