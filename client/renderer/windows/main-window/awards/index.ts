import { envConfig } from '#shared/env-config.ts'
import { loginBus } from '../../../store/buses.ts'
import { dispatch, store } from '../../../store/index.ts'
import type { Capability } from '../capability.ts'
import { awardModel } from './award-model.ts'

/** An upload is counted by the service before it is looked for. */
const COUNTED_MS = 3000

function lookAfterUploads(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  store.subscribe(({ uploadTask, file, award }, before) => {
    const { target_user, distribute_status } = award.pc_upload_distribute
    const hasChanged =
      uploadTask.completeTasks.length !== before.uploadTask.completeTasks.length ||
      file.listType !== before.file.listType
    if (!target_user || distribute_status !== 0 || !hasChanged) return
    clearTimeout(timer)
    timer = setTimeout(() => void dispatch.award.receiveAward(), COUNTED_MS)
  })
}

/** What the service gives as a thank-you: for signing in, for uploads, for backups. */
export const awards: Capability = {
  models: { award: awardModel },
  start() {
    lookAfterUploads()
    loginBus.on('login', ({ loginInThisTime }) => {
      if (loginInThisTime && envConfig.enableLoginAward) void dispatch.award.postPcLoginAward()
    })
    loginBus.on('logout', () => dispatch.award.reset())
  },
}
