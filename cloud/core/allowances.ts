import { Refusal } from './answers.ts'
import type { Users } from './users.ts'

/** Actions that an account may do only a limited number of times. Further attempts are refused with these codes. */
const REFUSAL_CODES = {
  share: 32016,
  save_share: 32017,
  save_link: 32006,
  offline_download: 32005,
  fast_download: 32022,
} as const
export type Allowance = keyof typeof REFUSAL_CODES

/**
 * Counts an action of an account, and refuses the action if none is left. Only accounts with a number in `quotas.left`
 * have a limit. Call this in the transaction that does the action.
 */
export function useAllowance(users: Users, uid: string, name: Allowance): void {
  const quotas = users.find(uid)?.quotas ?? {}
  const left: unknown = quotas['left']?.[name]
  if (typeof left !== 'number') return
  if (left <= 0) throw new Refusal(REFUSAL_CODES[name], 'used up')
  users.update(uid, { quotas: { ...quotas, left: { ...quotas['left'], [name]: left - 1 } } })
}
