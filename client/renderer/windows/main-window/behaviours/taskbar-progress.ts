import type { TaskbarProgress } from '#shared/bridge-records.ts'
import { ETaskStatus } from '#shared/enumeration.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { store } from '../../../store/index.ts'
import { summariseTasks } from '../floating-ball/task-summary.ts'

/** The pause between two updates of the progress bar. */
const TICK_MS = 500

/**
 * While the main window is hidden or minimised, the client's icon in the task bar shows the progress of a transfer. The
 * icon is marked if any transfer has failed.
 */
export function followTaskbarProgress(): void {
  let isHidden = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSent = ''
  /** What analytics got since the window was hidden: "speed", "failed" or both. Each is reported only once. */
  const reported = new Set<string>()

  bridge.on('biz:mainVisibilityChange', ({ visibilityState }) => {
    isHidden = visibilityState === 'hide'
    reported.clear()
    send()
  })
  store.subscribe((state, before) => {
    const isSame = state.uploadTask === before.uploadTask && state.downloadTask === before.downloadTask
    if (isHidden && !isSame) timer ??= setTimeout(send, TICK_MS)
  })
  send() // removes the bar of a client that has ended, since KDE shows it again

  function send(): void {
    clearTimeout(timer)
    timer = undefined
    const state = store.getState()
    const { taskProgress } = isHidden ? summariseTasks(state) : {}
    const tasks = [...state.uploadTask.tasks, ...state.downloadTask.tasks]
    const hasFailed = tasks.some(({ status }) => status === ETaskStatus.ERROR)
    const bar: TaskbarProgress = taskProgress
      ? { progress: Math.round(taskProgress * 10) / 1000, option: { mode: hasFailed ? 'error' : 'normal' } }
      : { progress: -1 }
    const text = JSON.stringify(bar)
    if (text === lastSent) return
    lastSent = text
    bridge.biz.setMainProgress(bar)
    const source = hasFailed ? 'failed' : 'speed'
    if (!taskProgress || reported.has(source)) return
    reported.add(source)
    appQuenta.exposure('icon_speed', { c: 'function', d: 'transfer', source })
  }
}
