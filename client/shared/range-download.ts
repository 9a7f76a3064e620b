/** An address, or a part of it, that is to become a file, or a part of one. */
export interface RangeDownload {
  /** By which it is told of and cancelled. */
  readonly reqId: string
  readonly url: string
  readonly options: {
    readonly filePath: string
    readonly Cookie?: string
    /** Without `end` itself. */
    readonly partRange?: { readonly start: number; readonly end: number }
  }
}

export interface DownloadFailure {
  readonly name: 'QBS_ERROR'
  readonly code: string
  /** When the server has refused. */
  readonly status?: number | undefined
  readonly message: string
}
