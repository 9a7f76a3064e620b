import { UPDATE_STATUS } from '#shared/enumeration.ts'
import type { UpdaterStatus } from '#shared/updates.ts'
import { bridge } from '../foundation/bridge.ts'
import { defineModel, type StoreOf } from './model.ts'

/** There the newer version is at hand: it only waits for the user's word. */
const AT_HAND: readonly UPDATE_STATUS[] = [
  UPDATE_STATUS.IMPROVE_PERMISSION,
  UPDATE_STATUS.IMPROVE_PERMISSION_REJECTED,
  UPDATE_STATUS.FINISHED,
]

export const isAtHand = ({ status }: UpdaterStatus): boolean => AT_HAND.includes(status)

export const versionAtHand = (updater: UpdaterStatus): string | undefined =>
  isAtHand(updater) ? updater.updateInfo?.version : undefined

/** Where the search for a newer version stands, as the main process tells it. */
export const updaterModel = defineModel({
  state: { status: UPDATE_STATUS.NULL } as UpdaterStatus,
  reducers: {
    replace: (_state, status: UpdaterStatus) => status,
  },
  effects: ({ dispatch }: StoreOf<any>) => ({
    /** Called once. What comes while the first answer is on its way is newer than that. */
    async follow(): Promise<void> {
      let isNewer = false
      bridge.on('updater:update-state', status => {
        isNewer = true
        dispatch.updater!.replace!(status)
      })
      const status = await bridge.invoke('updater.getUpdaterInfo')
      if (!isNewer) dispatch.updater!.replace!(status)
    },
  }),
})

declare module './model.ts' {
  interface Models {
    updater: typeof updaterModel
  }
}
