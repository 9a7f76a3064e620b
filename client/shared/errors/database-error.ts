/** Codes for errors of the database manager. */
export const EDBError = {
  DBM_INIT_ERROR: 'DBM_INIT_ERROR',
  DBM_MKDIR_ERROR: 'DBM_MKDIR_ERROR',
  DBM_DB_CONN_ERROR: 'DBM_DB_CONN_ERROR',
  DBM_CLOSE_ERROR: 'DBM_CLOSE_ERROR',
  DBM_NO_VEMLOID: 'DBM_NO_VEMLOID_ERROR',
  DBM_NOT_INIT: 'DBM_NOT_INIT',
  DBM_NOT_FOUND: 'DBM_NOT_FOUND_ERROR',
  DBM_START_WORKER_FAILED: 'DBM_START_WORKER_FAILED',
} as const
export type EDBError = (typeof EDBError)[keyof typeof EDBError]

/** Codes for errors and exits of the database threads. */
export const EWorkerError = {
  WORKER_UNINITIALIZED: 'WORKER_UNINITIALIZED',
  WORKER_INIT_ERROR: 'WORKER_INIT_ERROR',
  WORKER_EXIT: 'WORKER_EXIT',
  WORKER_EXIT_SAFE: 'WORKER_EXIT_SAFE',
  QUERY_ERROR: 'QUERY_ERROR',
  WORKER_ERROR: 'WORKER_ERROR',
} as const
export type EWorkerError = (typeof EWorkerError)[keyof typeof EWorkerError]

/**
 * Doesn't extend `Error`, since an `Error` loses its additional fields on the way to a page. The static methods also
 * accept the plain record that a page gets.
 */
export class DatabaseError {
  readonly name = 'DatabaseError'
  readonly code: string
  readonly message: string
  readonly where: string
  readonly rawCode: string
  readonly originErr: any
  readonly content: any

  constructor(
    code: EDBError | EWorkerError,
    message = '',
    about: { where?: string; originErr?: any; content?: any } = {},
  ) {
    this.code = code
    this.message = message
    this.where = about.where ?? ''
    this.rawCode = about.originErr?.code ?? ''
    this.originErr = about.originErr
    this.content = about.content
  }

  stringify(): string {
    const { name, code, message, where, rawCode, originErr } = this
    return JSON.stringify({ name, code, message, where, rawCode, originErr: JSON.stringify(originErr) })
  }

  static getErrCode(err: any): string {
    if (err?.code === undefined) return err?.name ?? ''
    return `${err.code}::${err.originErr ? DatabaseError.getErrCode(err.originErr) : (err.rawCode ?? '')}`
  }

  static getErrMsg(err: any): string {
    return err?.name === 'DatabaseError' ? `${err.message}::${textOf(err.originErr)}` : textOf(err)
  }
}

function textOf(err: any): string {
  return err?.msg || err?.message || err?.tips || 'no_msg'
}
