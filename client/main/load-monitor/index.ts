import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { systemInfo } from './system-info.ts'

export const loadMonitor = ({ loadMonitor }: Main) =>
  ({
    name: 'load monitor',
    handlers: {
      'sys.getSystemInfo': () => systemInfo.baseInfo,
      'sys.getHighLoadStatus': () => loadMonitor.highLoadStatus,
    },
    afterWindow: () => loadMonitor.onAppReady(),
    quit: () => loadMonitor.stop(),
  }) satisfies Capability
