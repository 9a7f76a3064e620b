import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const serverHandlers = ({ serverWorker }: Main) =>
  ({
    'sys.getServerWorkerPerformance': pageShown => serverWorker.performanceInfo(pageShown),
  }) satisfies Partial<BridgeHandlers>
