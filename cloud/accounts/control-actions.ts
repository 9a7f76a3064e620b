import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import type { ResourceMap, ResourceMaps } from './resource-map.ts'
import type { SignIn } from './sign-in.ts'
import type { SmsCodes } from './sms.ts'

/**
 * Adds endpoints with which a tester changes accounts, confirms sign-in codes, and reads the text messages that a phone
 * would receive.
 */
export function registerAccountActions(
  cloud: Cloud,
  signIn: SignIn,
  sms: SmsCodes,
  maps: ResourceMaps,
): void {
  const { users } = cloud

  cloud.control('GET /accounts', () => users.list())

  cloud.control('POST /accounts/:uid', ({ params, body }) => {
    const uid = params['uid']!
    const user = users.find(uid)
    if (!user) throw new Refusal('UNKNOWN', `there is no account ${uid}`, { status: 404 })
    const { resource_map, quotas, ...fields } = body
    const strange = Object.keys(fields).filter(name => !Object.hasOwn(user, name))
    if (strange.length > 0) throw new Refusal('UNKNOWN', `an account has no ${strange.join(', ')}`)
    users.update(uid, { ...fields, ...(quotas && { quotas: { ...user.quotas, ...quotas } }) })
    if (resource_map) cloud.db.onceStored(() => maps.write(uid, resource_map as ResourceMap))
    return users.find(uid)
  })

  cloud.control('GET /qr', () =>
    signIn
      .waitingCodes()
      .map(({ token, kind, made_at }) => ({ token, kind, made_at, address: signIn.phoneAddress(token) })),
  )

  cloud.control('POST /qr/confirm', ({ body }) => {
    const scanned = textField(body, 'token')
    const token = URL.canParse(scanned) ? (new URL(scanned).searchParams.get('token') ?? '') : scanned
    if (!signIn.confirm(token, textField(body, 'uid'))) {
      throw new Refusal('UNKNOWN', 'no such code or account', { status: 404 })
    }
    return {}
  })

  cloud.control('GET /sms', ({ query }) => {
    const mobile = query['mobile']
    const codes = sms.list(mobile)
    if (!mobile) return codes
    if (!codes[0]) throw new Refusal('UNKNOWN', `nothing was sent to ${mobile}`, { status: 404 })
    return codes[0]
  })
}
