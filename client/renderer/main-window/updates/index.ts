import { bridge } from '../../foundation/bridge.ts'
import { later } from '../../foundation/later.tsx'
import { dispatch } from '../../store/index.ts'
import { updaterModel } from '../../store/updater-model.ts'
import type { Capability } from '../capability.ts'

/** Newer versions are found and fetched by themselves; the window asks when to restart. */
export const updates: Capability = {
  models: { updater: updaterModel },
  mounted: [later(async () => (await import('./update-ready-modal.tsx')).UpdateReadyModal)],
  start() {
    Promise.all([dispatch.updater.follow(), bridge.invoke('updater.init')]).catch(error =>
      console.error('[updater]', error),
    )
  },
}
