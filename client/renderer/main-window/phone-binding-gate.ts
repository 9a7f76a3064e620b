import { useEffect } from 'react'
import { REAL_NAME_EVENTS } from '../foundation/real-name.ts'
import { MODAL_NAMES } from '../modals/registry.tsx'
import { dispatch, useSelector } from '../store/index.ts'

const { REAL_NAME, CONFIRM_EXIT } = MODAL_NAMES

/** Leaves the user two ways: bind a phone number, or sign out. */
function holdUntilBound(): void {
  dispatch.modal.open({
    name: REAL_NAME,
    modalProps: {
      type: 'risk_location',
      title: '请先绑定手机号，再继续使用网盘',
      cancelBtnText: '退出登录',
      isShowCloseIcon: false,
      onCancel() {
        dispatch.modal.close({ name: REAL_NAME })
        dispatch.modal.open({
          name: CONFIRM_EXIT,
          modalProps: {
            cancel() {
              dispatch.modal.close({ name: CONFIRM_EXIT })
              holdUntilBound()
            },
          },
        })
      },
    },
  })
}

function askBeforeSharing(): void {
  dispatch.modal.open({
    name: REAL_NAME,
    modalProps: { type: 'share', title: '分享文件前请先绑定手机号' },
  })
}

/** Asks for a phone number where the service refuses to go on without one. */
export function usePhoneBindingGate(): void {
  const phoneVerified = useSelector(state => state.user.userInfo.phoneVerified)

  useEffect(() => {
    if (phoneVerified === false) holdUntilBound()
  }, [phoneVerified])

  useEffect(() => {
    const { needBindRealName, needBindRealName4Share } = REAL_NAME_EVENTS
    document.addEventListener(needBindRealName, holdUntilBound)
    document.addEventListener(needBindRealName4Share, askBeforeSharing)
    return () => {
      document.removeEventListener(needBindRealName, holdUntilBound)
      document.removeEventListener(needBindRealName4Share, askBeforeSharing)
    }
  }, [])
}
