import { DEFAULT_AVATAR } from '../icons/pictures.ts'
import { dispatch } from '../store/index.ts'
import { getMemberFlags } from '../store/user/user-state.ts'

const GB = 1024 ** 3
const TB = 1024 * GB

/** Example values for each member type: the used bytes, and the size of the drive. */
const CAPACITIES: Readonly<Record<string, readonly [number, number]>> = {
  NORMAL: [8.4 * GB, 10 * GB],
  VIP: [1.3 * TB, 2 * TB],
  SUPER_VIP: [2.1 * TB, 6 * TB],
  Z_VIP: [12.4 * TB, 20 * TB],
  MINI_VIP: [2.2 * TB, 2 * TB],
  FAST_SVIP: [3 * GB, 10 * GB],
}
export const MEMBER_TYPES = Object.keys(CAPACITIES)

export function showUser(tier: string): void {
  const [use_capacity, total_capacity] = CAPACITIES[tier] ?? CAPACITIES['NORMAL']!
  const isFastVip = tier === 'FAST_SVIP'
  const memberInfo = { member_type: isFastVip ? 'NORMAL' : tier, use_capacity, total_capacity }
  dispatch.user.SET_STATE({
    enableFileBackup: true,
    memberInfo,
    userInfo: {
      nickname: '一个名字很长很长的用户',
      avatarUri: DEFAULT_AVATAR,
      ...getMemberFlags(memberInfo),
      isFastVip,
    },
  })
}
