import { getSeriesList } from '../../api/recent.ts'
import { bridge } from '../../foundation/bridge.ts'
import { ClickRecorder } from '../../foundation/click-recorder.ts'
import { loginBus } from '../../store/buses.ts'
import { showDesktopNotification } from '../notices/show-desktop-notification.ts'

/** Who comes back after some days is reminded of what he has saved. */
export function remindInactiveUser(): void {
  bridge.on('quenta:click:record', click => ClickRecorder.record(click))
  loginBus.on('login', () => {
    void ClickRecorder.restore({ fetchRecentSeriesList: getSeriesList, showDesktopNotification })
  })
}
