import type { FloatingTasksPayload } from '#shared/floating-tasks.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { store } from '../../../store/index.ts'
import { countNewFiles } from '../backup/new-files.ts'
import type { Capability } from '../capability.ts'
import { floatingWindowController } from './controller.ts'
import { createTaskSummary } from './task-summary.ts'

/** As often as the engine tells of tasks. */
const TICK_MS = 150

const summarise = createTaskSummary()
let told = ''
let timer: ReturnType<typeof setTimeout> | undefined

/** Their pages are `../../floating-ball/` and `../../floating-list/`. */
export const floatingBall: Capability = {
  steps: {
    floatingWindow: {
      open: user => floatingWindowController.open(user),
      close: () => floatingWindowController.close(),
      updateEnable: enabled => floatingWindowController.updateEnable(enabled),
    },
  },
  hears: {
    'floating:getTasks'() {
      told = ''
      tell()
    },
  },
  start() {
    store.subscribe((state, before) => {
      const isSame =
        state.uploadTask === before.uploadTask &&
        state.downloadTask === before.downloadTask &&
        state.user === before.user &&
        state.backupTask.sniffed === before.backupTask.sniffed
      if (!isSame && floatingWindowController.inited) timer ??= setTimeout(tell, TICK_MS)
    })
  },
}

function tell(): void {
  clearTimeout(timer)
  timer = undefined
  const state = store.getState()
  const payload: FloatingTasksPayload = {
    ...summarise(state),
    newFiles: countNewFiles(state.backupTask.sniffed),
    enableFileBackup: state.user.enableFileBackup,
  }
  const text = JSON.stringify(payload)
  if (text === told) return
  told = text
  bridge.floating.sendTasksFromMain(payload)
}
