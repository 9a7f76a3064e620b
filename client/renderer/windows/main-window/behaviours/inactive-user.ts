import { getSeriesList } from '../../../api/recent.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { ClickRecorder } from '../../../foundation/click-recorder.ts'
import { joinSteps } from '../../../store/later-steps.ts'
import { showDesktopNotification } from '../notices/show-desktop-notification.ts'

/** When a user returns after some days, a notice reminds them of a series of videos that they have saved. */
export function remindInactiveUser(): void {
  bridge.on('quenta:click:record', click => ClickRecorder.record(click))
  joinSteps('clickRecorder', {
    restore: () => ClickRecorder.restore({ fetchRecentSeriesList: getSeriesList, showDesktopNotification }),
  })
}
