/** These functions describe any error in a short text for logs, tips and reports. They never throw. */

function getErrCodeOnly(err: any): string {
  return err?.code ? `ErrorCode: ${err.code}` : ''
}

export function getErrString(err: any, codeOnly = false): string {
  if (!err) return 'no_message'
  if (typeof err === 'string') return err
  if (err.originErr) return getErrString(err.originErr, codeOnly)
  if (codeOnly && err.code) return getErrCodeOnly(err)
  const message = err.message || err.msg
  if (message) {
    const text = String(message)
    if (text.startsWith('inner error')) {
      return `inner error. status_code: ${err.status || -1}_${err.code || -1}`
    }
    // Monitoring groups failures by their text. If the text contained the id of a file, each file would have a group of
    // its own. So "fid" replaces the id.
    return text.replace(/[\w^-]{32}(?=\])/, 'fid')
  }
  if (err.response && err.data) return `[API-ERROR]: ${getErrString(err.data)}`
  console.log('[getErrString] nomsg >> err?', err)
  return safeStringify(err)
}

export function getMsgByNetErr(err: any): string {
  if (!err) return '无错误信息'
  if (typeof err === 'string') return err
  return safeStringify({
    code: err.code || err.data?.code || '',
    msg: getErrString(err),
    status: err.status || -1,
  })
}

export function getErrCode(err: any): string | number {
  return err?.code || ''
}

export function getBizErrString(err: any): string {
  return err ? getErrString(err.originErr || err) : 'no_error'
}

export function getBizNetErrString(err: any): string {
  return err ? getMsgByNetErr(err.originErr || err) : ''
}

export function getUnknownErrStr(err: any): string {
  if (!err) return ''
  try {
    if (typeof err.stringify === 'function') return err.stringify()
    return err.stack || JSON.stringify(err)
  } catch (error) {
    return String(error)
  }
}

/** The service puts texts meant for the user into square brackets. */
export function getErrTextInMessage(fallback: string, message: unknown): string {
  return /\[([^\]]*)\]/.exec(String(message ?? ''))?.[1] || fallback
}

export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    try {
      return `Failed to stringify!! toString: ${String(value)}`
    } catch {
      return `Cannot stringify or toString()! type: ${typeof value}`
    }
  }
}

interface FseError {
  oriMsg: string
  errType?: string
  action?: string
  filePath?: string
}

/** Splits a text such as "ENOENT: no such file or directory, open '/a/b'" into its parts. */
function parseFseErrStr(text: string): FseError {
  const record: FseError = { oriMsg: text }
  const [errType, operation] = text.split(',')
  if (errType) record.errType = errType
  const found = /(\S+) '(.+)'/.exec(operation ?? '')
  if (found) {
    record.action = found[1]!
    record.filePath = found[2]!
  }
  return record
}

export function checkIsFseErr(err: any): [isFseErr: boolean, record: FseError] {
  const record = parseFseErrStr(getErrString(err))
  return [Boolean(record.errType && record.filePath), record]
}
