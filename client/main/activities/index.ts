import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { PageUrlMap } from '../windows/page-table.ts'

export const activities = ({ windowManager }: Main) =>
  ({
    name: 'activities',
    handlers: {
      async 'sys.openActivityNotify'(initData) {
        const { win, firstOpen } = await windowManager.createSubWindow(
          PageUrlMap['activity-notice'],
          undefined,
          { width: 368, height: 236, shaped: true, alwaysOnTop: true, skipTaskbar: true },
          { initData, browserPosition: { right: 0, bottom: 10 }, isShowInactive: true },
        )
        if (firstOpen) win.once('closed', () => windowManager.broadcast('activity:notify:close', null))
      },
    },
  }) satisfies Capability
