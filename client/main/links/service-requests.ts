import { type EnvConfig, envConfig } from '#shared/env-config.ts'
import type { HeaderHook } from '#shell/host'

/**
 * The service accepts only requests from its own web site, so the client names that site as the origin of its requests.
 */
export function serviceRequestHook(config: Readonly<EnvConfig> = envConfig): HeaderHook {
  const urls = [config.cloudDriveUrl, config.cloudPanUrl].map(url => `${new URL(url).origin}/*`)
  if (config.cookieHost) urls.push(`https://${config.cookieHost.replace(/^\./, '*.')}/*`)
  return {
    urls,
    beforeSend({ headers }) {
      if (headers['origin']) return
      headers['origin'] = config.cloudPanUrl
      headers['referer'] = config.cloudPanUrl
    },
  }
}
