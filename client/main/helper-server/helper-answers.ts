import type { Main } from '../main.ts'
import type { ServerWorkerOptions } from './server-worker.ts'

type Parts = Pick<Main, 'applicationManager' | 'windowManager'>

/** What the helper server may ask of the client. */
export function helperAnswers({ applicationManager, windowManager }: Parts): ServerWorkerOptions['answers'] {
  return {
    'app.caller': async () => {
      await applicationManager.reshowWin()
      await windowManager.setMainWindowOnTopOnce()
      return {}
    },
    'app.userinfo': (params?: { readonly uid?: unknown; readonly needPus?: unknown }) => {
      const { login, uid, pus } = applicationManager.loginStatus
      const isSameUser = login && uid?.value === String(params?.uid)
      // The token opens the whole drive: nobody gets it by naming somebody else.
      return { isLogin: login, isSameUser, pus: (isSameUser && params?.needPus && pus?.value) || '' }
    },
    'app.focus': () => ({ focus: applicationManager.getCurWin()?.window.isFocused() ?? false }),
  }
}
