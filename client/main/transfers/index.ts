import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { followSession } from './create-transfers.ts'

export const transfers = (main: Main) =>
  ({
    name: 'transfers',
    handlers: {
      // The engine has already serialised its answer for the page. The type of the handlers expects a plain value, so
      // the answer needs a cast.
      'transfer.call': (name, request) => main.transfers.call(name, request) as never,
    },
    start: () => followSession(main),
    async quit() {
      await main.transfers.stop()
      await main.transfers.threadGone
    },
  }) satisfies Capability
