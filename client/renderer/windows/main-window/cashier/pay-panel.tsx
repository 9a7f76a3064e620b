import { type ComponentType, useEffect, useEffectEvent, useRef, useState } from 'react'
import { envConfig } from '#shared/env-config.ts'
import { driveQueryParams, getCommonParams } from '#shared/request/index.ts'
import { appQuenta, getPageTrackConfig } from '#shared/tracking/index.ts'
import { type PayPanelRequest, payEvent } from '../../../controls/members/open-pay-panel.ts'
import { getScene } from '../../../foundation/app-channel.ts'
import { toast } from '../../../foundation/toast.ts'
import { dispatch, store, useSelector } from '../../../store/index.ts'
import { listTypeFromPath } from '../../../store/lists/list-route.ts'
import type { CashierPanelProps } from './cashier-panel.tsx'
import { followPayments } from './late-payments.ts'
import type { OpenRequest, PayResult } from './page-events.ts'

interface LoadedCashier {
  readonly CashierPanel: ComponentType<CashierPanelProps>
  readonly dispatchPageOpen: (request: OpenRequest) => void
}

/**
 * Puts the payment dialog into the main window. The dialog is loaded only when the user first wants to buy something.
 */
export function PayPanel() {
  const [loaded, setLoaded] = useState<LoadedCashier>()
  /** The latest request to open the payment dialog. It waits here until the dialog's program code has loaded. */
  const waiting = useRef<OpenRequest>(undefined)
  const isInited = useRef(false)
  const userInfo = useSelector(state => state.user.userInfo)
  const cloudMemberInfo = useSelector(state => state.user.memberInfo)
  const cmsDataObj = useSelector(state => state.user.abResUserMapData)
  const path = useSelector(state => state.route.currLocationPath)

  const open = useEffectEvent((asked: PayPanelRequest) => {
    const request = toOpenRequest(asked)
    if (!request) return
    if (loaded) return loaded.dispatchPageOpen(request)
    const isLoading = waiting.current !== undefined
    waiting.current = request
    if (isLoading) return
    Promise.all([import('./cashier-panel.tsx'), import('./page-events.ts')]).then(
      ([{ CashierPanel }, { dispatchPageOpen }]) => setLoaded({ CashierPanel, dispatchPageOpen }),
      error => {
        waiting.current = undefined
        console.error('[PayPanel]', error)
        toast.error('网络异常，请稍后重试')
      },
    )
  })
  useEffect(followPayments, [])
  useEffect(() => payEvent.listen('showPanel', request => open(request)), [])
  useEffect(() => {
    if (loaded && waiting.current) loaded.dispatchPageOpen(waiting.current)
    waiting.current = undefined
  }, [loaded])

  if (!loaded) return null
  const scene = getScene()
  const { page, b } = (path && getPageTrackConfig(listTypeFromPath(path))) || {}
  return (
    <loaded.CashierPanel
      userInfo={userInfo}
      cloudMemberInfo={cloudMemberInfo}
      cmsDataObj={cmsDataObj}
      entry_product="drive_desktop"
      env={envConfig.payEnv || 'prod'}
      source="pc-app"
      diskScene={scene}
      fastScene=""
      baseLogParams={{ page, b, a: 'clouddrive', ev_ct: 'clouddrive', ev_sub: 'clouddrive' }}
      commonQueryParams={{ coupon_entry: scene, ...driveQueryParams, ...getCommonParams() }}
      appch="vemlopan@other_ch"
      onBizInit={() => {
        isInited.current = true
      }}
      toastHandler={({ type, message }) => {
        if (isInited.current) toast[type](message)
      }}
      onPayResult={takePayResult}
      onClose={() => {
        isInited.current = false
        dispatch.user.updateAllInfo().catch(error => console.error('[PayPanel]', error))
        followPayments()
      }}
    />
  )
}

/**
 * Returns the options for opening the payment dialog. Returns undefined if the dialog should stay closed, for example
 * because the user already has the membership that they need.
 */
function toOpenRequest({ entry, entry_source, hopeTab }: PayPanelRequest): OpenRequest | undefined {
  if (!entry) {
    console.warn('[payPanel] 未指定 entry，不要调用！')
    return undefined
  }
  const { isSVip, isZVip, isFastVip } = store.getState().user.userInfo
  if (entry === 'recover_space_limit' && (isSVip || isZVip || isFastVip)) return undefined
  const tabOrder = [isSVip || hopeTab === 'Z_VIP' ? 'Z_VIP' : 'SUPER_VIP']
  return { entry, entry_source, tabOrder }
}

function takePayResult({ result, product, entry }: PayResult & { readonly entry: string }): void {
  appQuenta.event('prod_pay_result', {
    product_id: product.product_id,
    product_name: product.product_name,
    pay_entry: entry,
    pay_success: result ? '1' : '0',
    product_type: product.member_type,
  })
  if (result) void dispatch.user.fetchMemberInfo()
}
