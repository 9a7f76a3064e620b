import { CustomMonitor } from '#shared/enumeration.ts'
import { pryxBool, rendererTracker } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import {
  listenDeviceMonitor,
  reportAddShortcutModalShow,
  reportColdBootPerf,
  reportDeeplinkWake,
  reportServerWorkerError,
  reportServerWorkerPerf,
} from '../../../foundation/monitoring/tracking-reports.ts'
import { pushChannel } from '../../../store/push-channel.ts'
import type { Capability } from '../capability.ts'
import { followBackupLoad } from './backup-load.ts'
import { reportSysStats } from './sys-stats.ts'

const PAGE = '首页'

/** Sends reports about the whole client to the monitoring. The user doesn't notice this. */
export const monitoring: Capability = {
  messages: {
    'server-worker:error': reportServerWorkerError,
    'server-worker:reportPerf': () => reportServerWorkerPerf(PAGE, false),
    'deeplink:dispatch': reportDeeplinkWake,
    'pryx:sys:stats': reportSysStats,
    'pryx:addShortcutModal:show': reportAddShortcutModalShow,
    'pryx:preference:set': fields =>
      rendererTracker.log({ category: CustomMonitor.set_preference, ...fields }),
  },
  start() {
    reportColdBootPerf('main', '首页冷启动')
    reportServerWorkerPerf(PAGE, true)
    listenDeviceMonitor(pushChannel)
    followBackupLoad()
    const isTransparent = shell.startRecord['abilities']?.transparentWindows
    rendererTracker.report({
      category: CustomMonitor.aero_glass_enabled,
      msg: `透明窗口能力:${isTransparent ? '支持' : '不支持'}`,
      w_succ: pryxBool(isTransparent),
    })
  },
}
