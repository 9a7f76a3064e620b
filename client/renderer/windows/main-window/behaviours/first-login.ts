import { appQuenta } from '#shared/tracking/index.ts'
import { store } from '../../../store/index.ts'

/** Told once when the user has signed in himself, not been let in by his last session. */
export function reportFirstLogin(): void {
  const end = store.subscribe(({ user }) => {
    if (!user.loginInThisTime) return
    end()
    appQuenta.exposure('pc_clouddrive_first_login', { c: 'first_login', d: 'show' })
  })
}
