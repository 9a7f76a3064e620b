import { Refusal } from './answers.ts'
import type { Users } from './users.ts'

/**
 * What an account may do only so many times. Nothing is counted until a number stands in its quotas:
 * `{ "left": { "share": 3 } }`.
 */
export type Allowance = 'share' | 'save_share' | 'save_link' | 'offline_download' | 'fast_download'

/** Counts one use; refused with `code` when none is left. Call it in the transaction that does the work. */
export function useAllowance(users: Users, uid: string, name: Allowance, code: number): void {
  const quotas = users.find(uid)?.quotas ?? {}
  const left: unknown = quotas['left']?.[name]
  if (typeof left !== 'number') return
  if (left <= 0) throw new Refusal(code, 'used up')
  users.update(uid, { quotas: { ...quotas, left: { ...quotas['left'], [name]: left - 1 } } })
}
