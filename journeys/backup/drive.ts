import type { TestCloud } from '../../cloud/testing.ts'
import { cookiesOf, type Session } from '../../tools/lib/transfers.ts'

export function signInto(cloud: TestCloud, account: object = {}): Session {
  const caller = cloud.signIn({ member_type: 'SUPER_VIP', total_capacity: 2 ** 40, ...account })
  return { uid: caller.uid, cookies: cookiesOf(caller, cloud.addresses.drive) }
}

/** All files of the user's drive with their content's hash. */
export function filesOf(cloud: TestCloud, uid: string, fid = '0', path = ''): Map<string, string> {
  const files = new Map<string, string>()
  for (const row of cloud.files.tree.children(uid, fid)) {
    if (row.file_type !== 0) files.set(path + row.file_name, row.content)
    else for (const entry of filesOf(cloud, uid, row.fid, `${path}${row.file_name}/`)) files.set(...entry)
  }
  return files
}
