import { bridge } from '../../foundation/bridge.ts'
import type { Capability } from '../capability.ts'

/** The window of the settings is in `../../preference/`. */
export const settings: Capability = {
  frame: {
    openSettings() {
      bridge.invoke('sys.openWindow', { name: 'preference', data: {} }).catch(error => console.error(error))
    },
  },
}
