import type { ResourceMap } from '#shared/resources/groups.ts'
import { getNormalResourceConfig } from '#shared/resources/resource-config.ts'
import { defineModel } from '../../../store/model.ts'
import { getCustomHeaderConfig, getHeadConfigListFromCache, type HeaderConfig } from './cashier-api.ts'
import type { CashierStore } from './cashier-store.ts'
import { dispatchInitEvt } from './page-events.ts'
import { VIP_TYPE_TEXT } from './products.ts'

/** A tier that can be chosen at the top. */
interface TierTab {
  readonly type: string
  readonly name: string
}

interface AppState {
  /** Something has been loaded since the window opened. */
  readonly appInited: boolean
  /** Prices are fresh: from here on an order can be made. */
  readonly dataReady: boolean
  /** Counts what was loaded anew; each time the order is looked at again. */
  readonly round: number
  readonly activeTab: string
  readonly tabList: readonly TierTab[]
  readonly customHeaderConfigs: readonly HeaderConfig[]
  readonly isCheckedAgreement: boolean
  /** The user must accept the agreement before he sees a code. */
  readonly agreementSwitch: boolean
  readonly appDownloadUrl?: string | undefined
  readonly appDownloadLottie?: string | undefined
  readonly entry_product: string
}

const toTabs = (types: readonly string[]) => types.map(type => ({ type, name: VIP_TYPE_TEXT[type] ?? type }))

export const appModel = defineModel({
  state: {
    appInited: false,
    dataReady: false,
    round: 0,
    activeTab: 'SUPER_VIP',
    tabList: toTabs(['SUPER_VIP', 'Z_VIP']),
    customHeaderConfigs: getHeadConfigListFromCache(),
    isCheckedAgreement: false,
    agreementSwitch: false,
    entry_product: 'drive',
  } as AppState,
  reducers: {
    SET_STATE: (state, part: Partial<AppState>) => ({ ...state, ...part }),
    markInit: state => ({ ...state, appInited: true, dataReady: true, round: state.round + 1 }),
    /** Tabs of these tiers, and the first one of them open. */
    putFirst: (state, types: readonly string[]) => {
      const isWanted = ({ type }: TierTab) => types.includes(type)
      const tabList = state.tabList.toSorted((a, b) => Number(isWanted(b)) - Number(isWanted(a)))
      return { ...state, tabList, activeTab: tabList[0]?.type ?? '' }
    },
    setTab: (state, activeTab: string) => ({ ...state, activeTab }),
    setTabListByType: (state, types: readonly string[]) => ({ ...state, tabList: toTabs(types) }),
    setCheckedAgreement: (state, isCheckedAgreement: boolean) => ({ ...state, isCheckedAgreement }),
  },
  effects: ({ dispatch }: CashierStore) => {
    /** While the cashier is open: which opening it is. */
    let opening: object | undefined
    return {
      /** Loads products and prices, and the memberships too unless the host knows them. */
      async init(withUser = true): Promise<void> {
        const started = performance.now()
        const loadedFor = opening
        await Promise.all([
          dispatch.product.refreshProducts(),
          withUser && dispatch.user.initUserAndMemberInfo(),
        ])
        // Or the next opening would begin with these prices.
        if (!loadedFor || loadedFor !== opening) return
        dispatch.app.markInit()
        dispatchInitEvt({ used: Math.round(performance.now() - started) })
      },

      onAppOpen(): void {
        opening = {}
      },
      onAppClose(): void {
        opening = undefined
        dispatch.app.SET_STATE({ dataReady: false })
      },

      async initCustomHeaderConfigs(): Promise<void> {
        const customHeaderConfigs = await getCustomHeaderConfig()
        if (customHeaderConfigs) dispatch.app.SET_STATE({ customHeaderConfigs })
      },

      /** The operator says for each install channel whether the agreement must be accepted: "channel=1,other=0". */
      setAgreementSwitch({ appch, resources }: { appch: string; resources: ResourceMap | undefined }): void {
        const type = getNormalResourceConfig('pc_vip_terms_confirmed', resources)?.items?.[0]?.type
        const values = String(type ?? '')
          .split(',')
          .map(pair => pair.split('='))
        const value = values.find(([channel]) => channel?.trim() === appch)?.[1]
        dispatch.app.SET_STATE({ agreementSwitch: Number(value) === 1 })
      },
    }
  },
})

/** The header written for this entry, for the tier if there is one of its own. */
export function pickHeaderConfig(
  configs: readonly HeaderConfig[],
  tier: string,
  entry: string,
): HeaderConfig | undefined {
  const meant = configs.filter(config => config.entry?.includes(entry))
  return meant.find(({ vipTypes }) => vipTypes?.includes(tier)) ?? meant[0]
}
