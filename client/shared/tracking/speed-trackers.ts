import { appQuenta, type QuentaFields } from './index.ts'

const exposure =
  (event: string, c: string, d: string) =>
  (extra: QuentaFields = {}) =>
    appQuenta.exposure(event, { c, d, ...extra })
const click =
  (event: string, c: string, d: string) =>
  (extra: QuentaFields = {}) =>
    appQuenta.click(event, { c, d, ...extra })

/** Tells analytics when the user sees or clicks an offer of faster downloads. */
export const speedTrackers = {
  downloadPopShow: exposure('download_pop_show', 'download_pop', 'show'),
  downloadPopMember: click('download_pop_member', 'download_pop', 'member'),
  accelerateShow: exposure('accelerate_show', 'accelerate', 'show'),
  accelerateClick: click('accelerate_click', 'accelerate', 'click'),
  taskSpeedUp: click('click_task_speedup', 'function', 'transfer'),
  bottomSpeedShow: exposure('bottom_speed_show', 'bottom_speed', 'show'),
  bottomSpeedMember: click('bottom_speed_member', 'bottom_speed', 'member'),
  bottomSpeedIntro: click('bottom_speed_intro', 'bottom_speed', 'intro'),
  speedLimitPopShow: exposure('speedlimit_pop_show', 'speedlimit_pop', 'show'),
  speedLimitPopMember: click('speedlimit_pop_member', 'speedlimit_pop', 'member'),
}
