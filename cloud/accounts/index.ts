import type { Cloud } from '../core/cloud.ts'
import { sampleAccounts } from './sample-accounts.ts'

export function registerAccounts(cloud: Cloud, _options: { demo: boolean }): void {
  const { users } = cloud

  cloud.onSeed(seed => {
    if (seed === 'default') for (const account of sampleAccounts(cloud.now())) users.create(account)
  })

  cloud.gateway('GET /desktop/account/userinfo', request => {
    const { user } = request
    return { data: { uid: user.uid, originUid: user.uid, nickname: user.nickname } }
  })
}
