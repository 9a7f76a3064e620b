import { QuentaSdk } from '#shared/tracking/quenta-sdk.ts'
import { getMainVersion } from '../log/version.ts'
import type { Main } from '../main.ts'
import { systemInfo } from './system-info.ts'

/** Analytics of what has no page of its own for them. */
export function createPageQuenta(
  { shell, device, registryService }: Pick<Main, 'shell' | 'device' | 'registryService'>,
  place: { readonly a: string; readonly b: string; readonly page: string },
): QuentaSdk {
  const quenta = new QuentaSdk({
    http: shell.network.http,
    deviceId: device.guid,
    getLoginParams: () => ({ login_src: registryService.source }),
  })
  quenta.setup({
    ...place,
    ev_ct: 'clouddrive',
    project_id: 'vemlo-cloud-drive-desktop',
    sub_project_id: 'desktop',
    platform: 'pcnative',
    ruvo_param_str: 'vemloid:1;',
    entry: 'default',
    fp: 'default',
    outerUuid: device.guid,
    guid: device.guid,
    appver: getMainVersion(),
    appsubver: 'release',
    system_enter_type: process.platform === 'darwin' ? 'mac' : 'windows',
    ...systemInfo.baseInfo,
  })
  return quenta
}
