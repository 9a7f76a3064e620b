import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'

export const helperServer = ({ serverWorker }: Main) =>
  ({
    name: 'helper server',
    handlers: {
      'sys.getServerWorkerPerformance': pageShown => serverWorker.performanceInfo(pageShown),
    },
    afterWindow: () => serverWorker.init(2000),
    quit: () => serverWorker.kill(),
  }) satisfies Capability
