import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const userHandlers = ({ stores }: Main) =>
  ({
    'user.getUserPreference': () => stores.getUserPreference(),
    'user.setUserPreference': changes => stores.setUserPreference(changes),
    'user.remember': (key, value) => stores.remember(key, value),
    'user.recall': key => stores.recall(key),
  }) satisfies Partial<BridgeHandlers>
