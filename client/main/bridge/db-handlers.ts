import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const dbHandlers = ({ dbManager }: Main) =>
  ({
    // What goes to the page is already serialised, which the table's type can't tell.
    'db:sqlCall': request => dbManager.sqlCall(request) as never,
  }) satisfies Partial<BridgeHandlers>
