import type { MemberInfo } from '../../../api/account.ts'
import { defineModel } from '../../../store/model.ts'
import { type FastMemberInfo, getFastMemberInfo, getMemberInfo } from './cashier-api.ts'
import { baseParam } from './cashier-quenta.ts'
import type { CashierStore } from './cashier-store.ts'

export interface CashierUser {
  readonly nickname?: string | undefined
  readonly avatarUri?: string | undefined
  readonly source?: string | undefined
  readonly entry_source?: string | undefined
}

interface UserState {
  readonly userInfo: CashierUser
  readonly memberInfo?: MemberInfo | undefined
  readonly fastMemberInfo?: FastMemberInfo | undefined
}

/** The signed-in user and their memberships. The payment dialog needs them, since it sells memberships. */
export const userModel = defineModel({
  state: { userInfo: {} } as UserState,
  reducers: {
    SET_STATE: (state, part: Partial<UserState>) => ({ ...state, ...part }),
    updateUseInfo: (state, part: CashierUser) => ({ ...state, userInfo: { ...state.userInfo, ...part } }),
  },
  effects: ({ dispatch }: CashierStore) => ({
    async initUserAndMemberInfo(): Promise<void> {
      await Promise.all([dispatch.user.fetchCloudMemberInfo(), dispatch.user.fetchFastMemberInfo()])
    },
    /** Loads the user's membership for the drive. If that fails, the last known membership is kept. */
    async fetchCloudMemberInfo(): Promise<void> {
      try {
        const memberInfo = await getMemberInfo()
        if (!memberInfo?.member_type) return
        baseParam({ member_type: memberInfo.member_type })
        dispatch.user.SET_STATE({ memberInfo })
      } catch (error) {
        console.warn('[cashier] could not load the membership', error)
      }
    },
    async fetchFastMemberInfo(): Promise<void> {
      try {
        const fastMemberInfo = await getFastMemberInfo()
        if (!fastMemberInfo?.member_type) return
        baseParam({ member_type_fast: fastMemberInfo.member_type })
        dispatch.user.SET_STATE({ fastMemberInfo })
      } catch (error) {
        console.warn('[cashier] could not load the membership for fast transfers', error)
      }
    },
  }),
})
