import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'

export const loadMonitor = ({ loadMonitor }: Main) =>
  ({
    name: 'load monitor',
    handlers: { 'sys.getHighLoadStatus': () => loadMonitor.highLoadStatus },
    afterWindow: () => loadMonitor.onAppReady(),
    quit: () => loadMonitor.stop(),
  }) satisfies Capability
