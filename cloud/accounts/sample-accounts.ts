import { TIB, type UserChange } from '../core/users.ts'

const DAY = 86_400_000

const picture = (number: number) => `/static/pictures/avatar-${number}.svg`

type SampleAccount = UserChange & { uid: string }

/**
 * The accounts of a fresh data folder: one for each kind of membership, and some with restrictions, for example without
 * a phone number.
 */
export function sampleAccounts(now: number): SampleAccount[] {
  const inAYear = now + 365 * DAY
  const accounts: SampleAccount[] = [
    { uid: '1001', avatar: picture(1), mobile: '13800000001', nickname: '林小满' },
    {
      uid: '1002',
      avatar: picture(2),
      mobile: '13800000002',
      nickname: '周远',
      member_type: 'SUPER_VIP',
      member_status: { SUPER_VIP: 'MONTH_SUBSCRIBE' },
      super_vip_exp_at: now + 30 * DAY,
      total_capacity: 6 * TIB,
    },
    {
      uid: '1003',
      avatar: picture(3),
      mobile: '13800000003',
      nickname: '苏雨晴',
      member_type: 'Z_VIP',
      member_status: { Z_VIP: 'YEAR_SUBSCRIBE' },
      z_vip_exp_at: inAYear,
      super_vip_exp_at: inAYear,
      total_capacity: 12 * TIB,
    },
    {
      uid: '1004',
      avatar: picture(4),
      mobile: '13800000004',
      nickname: '陈默',
      member_type: 'VIP',
      vip_exp_at: inAYear,
      total_capacity: 2 * TIB,
    },
    {
      uid: '1005',
      avatar: picture(5),
      mobile: '13800000005',
      nickname: '何田',
      member_type: 'MINI_VIP',
      mini_vip_exp_at: inAYear,
      total_capacity: 2 * TIB,
    },
    { uid: '1006', nickname: '访客' },
    { uid: '1007', avatar: picture(6), mobile: '13800000007', nickname: '方圆' },
    { uid: '1008', avatar: picture(7), mobile: '13800000008', nickname: '许诺', barred: ['share', 'save'] },
    {
      uid: '1009',
      avatar: picture(8),
      mobile: '13800000009',
      nickname: '高山',
      member_type: 'SUPER_VIP',
      member_status: { SUPER_VIP: 'FREEZE' },
      super_vip_exp_at: now + 12 * DAY,
      total_capacity: 6 * TIB,
    },
    { uid: '1010', mobile: '13800000010', nickname: '新朋友' },
  ]
  return accounts.map(account => ({ ...account, is_real_name: account.mobile !== undefined }))
}
