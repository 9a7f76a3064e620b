import { APP_CHANNEL_KEY, resolveAppChannel } from '#shared/app-channel.ts'
import type { UserInfoRecord } from '#shared/bridge-records.ts'
import { getCommonParams } from '#shared/request/index.ts'
import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { machineFields } from '../monitoring/machine-fields.ts'
import { asUserId } from '../stores/user-id.ts'
import { type LoginStatus, readLoginStatus } from '../windows/login-status.ts'
import { TransferEngineHost } from './engine-host.ts'

/** Use `main` only inside functions that run later, since the `Main` object doesn't exist yet. */
export function createTransfers(main: () => Main): TransferEngineHost {
  return new TransferEngineHost({
    log,
    getUid: () => transferUserOf(main()),
    encrypt: plainStr => main().kravo.encryption({ plainStr }),
    receiveCookies: (url, lines) => main().shell.network.cookies.receive(url, lines),
    emit: event => main().applicationManager.getWindowByName('main')?.window.send('transfer:event', event),
    openRows: uid => main().dbManager.openPort(uid, 'backup'),
    start: async uid => {
      const { shell, environment, device, loadMonitor, stores } = main()
      return {
        uid,
        databaseFile: `${shell.system.path('userData')}/transfers/${uid}.db`,
        logsFolder: shell.system.path('logs'),
        codeCache: `${shell.system.path('userData')}/code-cache`,
        ...(environment.override && { override: environment.override }),
        network: await shell.network.handover(),
        commonParams: getCommonParams(),
        platform: process.platform,
        deviceId: device.guid,
        reports: {
          common: {
            c6: (stores.userInfoHolder.getUserInfo()['memberInfo'] as any)?.member_type ?? '',
            c8: resolveAppChannel(stores.kvStore.get(APP_CHANNEL_KEY)).channel,
          },
          machine: machineFields(shell),
        },
        backup: {
          preference: stores.getBackupPreference() ?? {},
          highLoad: loadMonitor.highLoadStatus,
          ownFolders: [shell.system.path('userData')],
          officeFolder: `${shell.system.path('userData')}/office/${uid}/Office文档`,
        },
      }
    },
  })
}

const USER_KEY = 'transfers:user'
interface KnownUser {
  readonly login: string
  readonly account: string
}

/**
 * Returns the id of the account whose transfers run. Until the service reports it, this is the last known id for this
 * login, so that no transfers disappear.
 */
export function transferUserOf({
  stores: { kvStore, userInfoHolder },
  applicationManager: { loginStatus },
}: {
  readonly stores: Pick<Main['stores'], 'kvStore' | 'userInfoHolder'>
  readonly applicationManager: { readonly loginStatus: LoginStatus }
}): string | null {
  const { isLogout, uid, userInfo }: UserInfoRecord = userInfoHolder.getUserInfo()
  if (!loginStatus.login || isLogout) return null
  const login = loginStatus.uid!.value
  const known = kvStore.get(USER_KEY) as KnownUser | undefined
  const account = String(uid ?? login) === login ? asUserId(userInfo?.originUid) : null
  if (!account) return known?.login === login ? known.account : null
  if (known?.login !== login || known.account !== account) kvStore.set(USER_KEY, { login, account })
  return account
}

/** Passes each change of the cookies to the transfer engine, and stops the engine when the session ends. */
export function followSession({ shell, transfers, stores, events }: Main): void {
  const { network } = shell
  network.cookies.on('changed', async () => {
    const { cookies } = await network.handover()
    const { uid } = await readLoginStatus(network.cookies)
    const known = stores.kvStore.get(USER_KEY) as KnownUser | undefined
    // The next user may sign in before the last user's transfers have ended. These transfers must not go into the new
    // user's drive.
    if (uid && known && uid.value !== known.login) await transfers.stop()
    else await transfers.setCookies(cookies)
  })
  events.on('signed-out', () => transfers.stop())
}
