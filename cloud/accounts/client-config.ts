import type { Cloud } from '../core/cloud.ts'
import { textPage } from './pages.ts'
import type { ResourceMaps } from './resource-map.ts'

/**
 * Sends clients the operator's settings, such as the address of the help page. Also serves the help page and similar
 * pages.
 */
export function registerClientConfig(cloud: Cloud, maps: ResourceMaps): void {
  const text = (name: string) => `${cloud.addresses.pages}/pages/${name}`

  cloud.gateway('GET /api/config', () => ({
    data: {
      common_config: {
        // This address uses plain HTTP, since phones don't know the cloud's certificate.
        commonBuWangLandingUrl: `${cloud.addresses.browser}/pages/app`,
        helpUrl: text('help'),
        privacyPolicyUrl: text('privacy'),
        agreementPolicyUrl: text('agreement'),
        enableShare: true,
        fullLimitSpeed: false,
        showRemainDownloadTime: true,
        buyUrl: '',
        reportShareUrl: text('report-share'),
        clientNewUserFetch: false,
        pcLandingOperationText: [],
      },
    },
  }))
  cloud.gateway('GET /api/client_ab_version_config', () => ({
    data: { enable: true, version: '1', channels: {} },
  }))
  cloud.gateway('GET /api/version', () => ({ data: { version: '1' } }))
  cloud.gateway('GET /api/desktop/ab', ({ uid }) => ({ data: { userResMap: maps.read(uid) } }))

  for (const name of ['app', 'help', 'privacy', 'agreement'] as const) {
    cloud.page(`GET /pages/${name}`, () => textPage(name))
  }
}
