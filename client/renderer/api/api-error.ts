/** The service answered, and what it answered is a failure. Where no answer came there is a `BizError`. */
export class ApiError extends Error {
  override name = 'ApiError'
  readonly code: number | string | undefined
  /** The answer that caused it. */
  readonly data: any

  constructor(code: number | string | undefined, message?: string, data?: any) {
    super(message)
    this.code = code
    this.data = data
  }
}
