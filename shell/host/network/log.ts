import type { ShellOptions } from '../types.ts'

export type Log = NonNullable<ShellOptions['log']>
