import { createHmac } from 'node:crypto'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { textField } from '../core/fields.ts'
import type { CloudRequest } from '../core/request.ts'
import { avatarAddress, SESSION_MS, type User } from '../core/users.ts'
import { registerClientConfig } from './client-config.ts'
import { registerAccountActions } from './control-actions.ts'
import { ResourceMaps } from './resource-map.ts'
import { sampleAccounts } from './sample-accounts.ts'
import { SignIn } from './sign-in.ts'
import { registerSignInHost } from './sign-in-host.ts'
import { SmsCodes, TOO_MANY_CODES } from './sms.ts'

const DEMO_ACCOUNT = '1001'
const DEMO_PAUSE_MS = 2000

/** Says which kinds of backups a user has set up on any device. For each kind, 1 means yes and 0 means no. */
interface BackupInsight {
  backup_status: 'ON' | 'OFF'
  has_pc_pnl: 0 | 1
  only_pc_client: 0 | 1
  backup_wx: 0 | 1
  backup_qq: 0 | 1
  backup_dir: 0 | 1
  backup_desktop: 0 | 1
  backup_dl: 0 | 1
  backup_doc: 0 | 1
}

export interface Accounts {
  /** Sets the function that finds a user's backups for the answer to GET /1/clouddrive/user/insight. */
  describeBackups(source: (uid: string) => BackupInsight): void
}

const NO_BACKUPS: BackupInsight = {
  backup_status: 'OFF',
  has_pc_pnl: 0,
  only_pc_client: 0,
  backup_wx: 0,
  backup_qq: 0,
  backup_dir: 0,
  backup_desktop: 0,
  backup_dl: 0,
  backup_doc: 0,
}

export function registerAccounts(cloud: Cloud, options: { demo: boolean }): Accounts {
  const { users } = cloud
  const maps = new ResourceMaps(cloud)
  const sms = new SmsCodes(cloud)
  const signIn = new SignIn(cloud, ({ token }) => {
    // To sign in, users scan a QR code with their phone. In a demonstration nobody has a phone at hand, so the cloud
    // confirms each QR code by itself after a moment.
    if (options.demo) {
      setTimeout(() => cloud.db.storeInTime(() => signIn.confirm(token, DEMO_ACCOUNT)), DEMO_PAUSE_MS).unref()
    }
  })
  let backupsOf = (_uid: string): BackupInsight => NO_BACKUPS

  cloud.onSeed(seed => {
    if (seed === 'empty') return
    for (const account of sampleAccounts(cloud.now())) users.create(account)
    maps.write('1010', {})
  })

  registerSignInHost(cloud, signIn, sms)
  registerSession(cloud, signIn)
  registerPhoneBinding(cloud, sms)
  registerClientConfig(cloud, maps)
  registerAccountActions(cloud, signIn, sms, maps)

  cloud.drive('GET /1/clouddrive/user/insight', ({ uid }) => ({ data: backupsOf(uid) }))

  return {
    describeBackups(source) {
      backupsOf = source
    },
  }
}

function registerSession(cloud: Cloud, signIn: SignIn): void {
  const { users } = cloud

  cloud.gateway('GET /desktop/account/login', request => {
    const opened = signIn.useTicket(textField(request.query, 'st', ''), request.device)
    if (!opened) throw new Refusal('TICKET_INVALID', '登录凭证已失效，请重新登录')
    const expires = new Date(Date.now() + SESSION_MS)
    setCookies(request, { __pus: opened.token, __uid: opened.uid }, expires)
    return { data: accountRecord(users.find(opened.uid)!, opened.token) }
  })

  // A client whose login has ended already must be able to sign out as well. Otherwise its window never closes.
  cloud.gateway('GET /desktop/account/logout', request => {
    if (request.session) users.signOut(request.session)
    setCookies(request, { __pus: '', __uid: '' }, new Date(0))
  })

  cloud.gateway('GET /desktop/account/userinfo', request => {
    if (!request.visitor) throw new Refusal('NO_AUTH', '请重新登录')
    return { data: accountRecord(request.visitor, request.cookie('__pus')) }
  })

  cloud.drive('GET /1/clouddrive/auth/pc/flush', () => ({ data: {} }))

  function accountRecord(user: User, token: string) {
    return {
      uid: user.uid,
      originUid: user.uid,
      nickname: user.nickname,
      avatarUri: avatarAddress(user, cloud.addresses.drive),
      timestamp: cloud.now(),
      vaskelUid: user.uid,
      mobilekps: users.badge(user.uid),
      chkey: createHmac('sha256', cloud.secret('chkey')).update(user.uid).digest('hex').slice(0, 16),
      pus: token,
      config: {},
    }
  }
}

function registerPhoneBinding(cloud: Cloud, sms: SmsCodes): void {
  const { users } = cloud

  cloud.gateway('GET /desktop/account/sendSmsCodeForSettingRealName', ({ uid, query }) => {
    const mobile = textField(query, 'mobile', '')
    if (!SmsCodes.isMobile(mobile)) return { data: { status: 40001, message: '手机号错误' } }
    if (!sms.send(mobile, `bind ${uid}`)) return { data: { status: 40004, message: TOO_MANY_CODES } }
    return { data: { status: 20000 } }
  })

  cloud.gateway('GET /desktop/account/setRealNameWithSmsCode', ({ uid, query }) => {
    const mobile = textField(query, 'mobile', '')
    // If the first answer was lost, the client sends the used SMS code again. So the cloud reports success if the
    // account already has this phone number.
    const { mobile: bound, is_real_name } = users.find(uid)!
    if (is_real_name && bound === mobile) return { data: { status: 20000, message: '' } }
    if (!sms.check(mobile, `bind ${uid}`, textField(query, 'sms_code', ''))) {
      return { data: { status: 40002, message: '验证码错误' } }
    }
    const owner = users.byMobile(mobile)
    if (owner && owner.uid !== uid) return { data: { status: 40003, message: '手机号已绑定其他账号' } }
    users.update(uid, { mobile, is_real_name: true })
    return { data: { status: 20000, message: '' } }
  })
}

function setCookies({ response }: CloudRequest, cookies: Record<string, string>, expires: Date): void {
  response.setHeader(
    'Set-Cookie',
    Object.entries(cookies).map(
      ([name, value]) =>
        `${name}=${value}; Path=/; Expires=${expires.toUTCString()}; HttpOnly; Secure; SameSite=Strict`,
    ),
  )
}
