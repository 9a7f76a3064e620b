/** Messages that the helper server sends to the main process. */
export type FromHelper =
  | { readonly type: 'error'; readonly data: unknown }
  | { readonly type: 'performance'; readonly data: { readonly name: string; readonly timestamp: number } }
  | {
      readonly type: 'listen'
      readonly data: { readonly count: number; readonly port: string | number; readonly timestamp: number }
    }
  | {
      readonly type: 'bridge'
      readonly data: { readonly name?: string; readonly params?: any; readonly timestamp: number }
    }

export type ToHelper =
  | { readonly type: 'APP_INFO'; readonly data: { readonly version: string } }
  | {
      readonly type: 'BRIDGE'
      readonly data: {
        readonly name: string
        readonly code: 'succ'
        readonly message: ''
        readonly data: object
        readonly originTs: number
      }
    }
