import type { UserInfoRecord } from '#shared/bridge-records.ts'
import { CustomMonitor } from '#shared/enumeration.ts'
import { getErrString } from '#shared/errors/error-text.ts'
import { devLogger } from '#shared/logger.ts'
import { panRequest } from '#shared/request/index.ts'
import { sleep } from '#shared/sleep.ts'
import { appQuenta, rendererTracker, reportLocalDiskStats } from '#shared/tracking/index.ts'
import { bridge } from '../../foundation/bridge.ts'
import { toast } from '../../foundation/toast.ts'
import { userStorage } from '../../foundation/user-info-cache.ts'
import { loginBus } from '../buses.ts'
import { startStep } from '../later-steps.ts'
import { pushChannel } from '../push-channel.ts'
import { reportGroups } from './user-details.ts'
import type { UserModelContext, UserState } from './user-state.ts'

/** The reason for `logout` when the service no longer knows the session. Then nothing can prevent the sign-out. */
export const SESSION_ENDED = 'session_ended'

type UserSession = {
  /** Starts everything that the window does only for signed-in users, such as transfers and backups. */
  emitLogin(): Promise<void>
  syncInfo2OtherModel(state: UserState): Promise<void>
  updateSomething(state: Partial<UserState>): Promise<void>
  /**
   * Signs the user out, only once even if several callers ask for it. If the account gateway refuses, the user stays
   * signed in, unless the session has already ended.
   */
  logout(reason?: string): Promise<void>
  /** Ends everything that the window does only for signed-in users, and clears the user's data. */
  cleanup(logoutReason?: string): Promise<void>
}

const logger = devLogger('user-model')

/** Sends the user's data to the main process, which informs all windows. Doesn't wait for an answer. */
export function sendUserInfo(record: UserInfoRecord): void {
  bridge.invoke('biz.updateUserInfo', record).catch(error => logger.error('biz.updateUserInfo', error))
}

/** What the window does when the user signs in or out. */
export function createUserSession(context: UserModelContext): UserSession {
  const { store } = context
  const { user } = store.dispatch
  let signingOut: Promise<void> | undefined
  let sessionEnded = false

  async function signOut(reason: string): Promise<void> {
    const [error, reply] = await panRequest('/desktop/account/logout', { retry: 2, interval: 200 })
    const about = { category: CustomMonitor.common_login, c1: reason }
    const fields = { where: 'pclogout', c: 'logout', d: 'logout' }
    if (!reply?.success && !sessionEnded) {
      appQuenta.eventWeak('logout_failed', fields)
      const bl1 = error ? getErrString(error) : 'no_message'
      rendererTracker.log({ ...about, msg: '退出登录:失败', w_succ2: 1, bl1 })
      toast.error('退登异常，请稍后重试')
      return
    }
    context.session++
    await pushChannel.stop().catch(error => logger.error('could not stop the push channel', error))
    void user.cleanup(reason)
    appQuenta.eventWeak('logout_success', fields)
    rendererTracker.log({ ...about, msg: '退出登录:成功', w_succ2: 1 })
    await sleep(200)
    try {
      await bridge.invoke('app.logout')
    } catch (error) {
      console.error('[user] app.logout', error)
      toast.error('退登异常，请稍后重试')
    }
  }

  return {
    async emitLogin() {
      const state = store.getState().user
      void user.syncInfo2OtherModel(state)
      void user.updateSomething(state)
      startStep(store, 'clickRecorder.restore')
      startStep(store, 'award.init')
      startStep(store, 'preference.init')
      startStep(store, 'backupPreference.init')
      const { originUid } = state.userInfo
      if (originUid)
        pushChannel
          .init(String(originUid))
          .catch(error => logger.error('could not start the push channel', error))
      loginBus.emit('login', state)
      await sleep(1000)
      reportLocalDiskStats(state)
    },

    async syncInfo2OtherModel(state) {
      if (!state.uid) return
      startStep(store, 'uploadTask.restore', state)
      startStep(store, 'downloadTask.restore', state)
      startStep(store, 'backupTask.restore', state)
      startStep(store, 'cloudTask.restore', state)
      startStep(store, 'floatingWindow.open', state)
      startStep(store, 'share.restore')
    },

    async updateSomething(state) {
      if (state.memberInfo) appQuenta.baseParam({ user_type: state.memberInfo.member_type })
      reportGroups(state.abResUserMapData)
      startStep(store, 'downloadTask.checkFlowABTest', state)
      startStep(store, 'downloadTask.checkPrivilegeABTest', state)
    },

    logout(reason = 'unknown') {
      if (reason === SESSION_ENDED) {
        sessionEnded = true
        context.session++
      }
      signingOut ??= signOut(reason).finally(() => {
        signingOut = undefined
        sessionEnded = false
      })
      return signingOut
    },

    async cleanup(logoutReason = '') {
      const left = {
        isLogout: true,
        isLogin: false,
        loginInThisTime: false,
        isAccountPreferenceInited: undefined,
      }
      // Also send the reason for the sign-out, since the login window shows it to the user.
      sendUserInfo({ ...left, logoutReason })
      user.resetStatus()
      startStep(store, 'uploadTask.cleanup')
      startStep(store, 'downloadTask.cleanup')
      startStep(store, 'backupTask.cleanup')
      startStep(store, 'cloudTask.cleanup')
      startStep(store, 'modal.clear')
      startStep(store, 'share.cleanup')
      startStep(store, 'backupPreference.cleanup')
      void user.updateSomething(left)
      loginBus.emit('logout')
      startStep(store, 'floatingWindow.close')
      startStep(store, 'videoPlayer.close')
      userStorage.clear()
      localStorage.removeItem('ACTIVITY_LIST')
    },
  }
}
