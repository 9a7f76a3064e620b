import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const kravoHandlers = ({ kravo }: Main) =>
  ({
    'kravo.encryption': request => kravo.encryption(request),
    'kravo.decryption': request => kravo.decryption(request),
  }) satisfies Partial<BridgeHandlers>
