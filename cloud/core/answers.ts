/** An HTTP answer that is ready to be sent. */
export interface Answer {
  status: number
  headers?: Record<string, string>
  body?: string | Buffer
}

/**
 * A refusal with the service's own code. If a handler throws it, all changes of the request are undone. If a handler
 * returns it, the changes are kept, for example a counted attempt.
 */
export class Refusal extends Error {
  readonly code: number | string
  readonly status: number
  readonly data: unknown

  constructor(code: number | string, message = 'refused', options: { status?: number; data?: unknown } = {}) {
    super(message)
    this.code = code
    this.status = options.status ?? 400
    this.data = options.data
  }
}

/** How a group of endpoints formats its successes and failures. */
export interface Form {
  readonly answer: (reply: any) => Answer
  readonly refuse: (refusal: Refusal) => Answer
}

/** The words that clients look for in an answer with status 416. Node.js itself would send other words. */
export const RANGE_REFUSED = 'Requested Range Not Satisfiable'

const JSON_TYPE = { 'Content-Type': 'application/json; charset=utf-8' }
const TEXT_TYPE = { 'Content-Type': 'text/plain; charset=utf-8' }

function json(status: number, body: unknown): Answer {
  return { status, headers: JSON_TYPE, body: JSON.stringify(body) }
}

/**
 * A reply of the drive. Further fields, such as the payment dialog's `timestamp`, stand next to `data` and `metadata`.
 */
export interface DriveReply {
  data?: unknown
  metadata?: object
  [field: string]: unknown
}

export const driveForm: Form = {
  answer: (reply: DriveReply | string | undefined) =>
    typeof reply === 'string'
      ? { status: 200, headers: TEXT_TYPE, body: reply }
      : json(200, { status: 200, code: 0, message: 'ok', data: {}, metadata: {}, ...reply }),
  refuse: ({ status, code, message, data }) => json(status, { status, code, message, data }),
}

export interface GatewayReply {
  data?: unknown
}

export const gatewayForm: Form = {
  answer: (reply: GatewayReply | undefined) =>
    json(200, { success: true, code: 'OK', msg: '', data: {}, ...reply }),
  // Most refusals have the HTTP status 200, too. With another status, the client wouldn't read their code and text.
  refuse: ({ status, code, message, data }) =>
    json(status < 500 ? 200 : status, { success: false, code: String(code), msg: message, data, status }),
}

/** Sends the handler's reply unchanged. `driveForm` and `gatewayForm` add fields such as `code`. */
export const jsonForm: Form = {
  answer: reply => (reply === undefined ? { status: 200 } : json(200, reply)),
  refuse: ({ status, code, message }) => json(status, { status, code, message }),
}

export const pageForm: Form = {
  answer: (html: string) => ({ status: 200, headers: PAGE_HEADERS, body: html }),
  refuse: ({ status, message }) => ({ status, headers: TEXT_TYPE, body: message }),
}

const PAGE_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'same-origin',
}

/**
 * The object storage answers in XML, and with a server name of its own. Without this name, clients would think that
 * another server has answered.
 */
export const storageForm: Form = {
  answer: (xml: string | undefined) => ({ status: 200, headers: STORAGE_HEADERS, body: xml }),
  refuse: ({ status, code, message }) => ({
    status,
    headers: STORAGE_HEADERS,
    body: `<?xml version="1.0" encoding="UTF-8"?><Error><Code>${escapeMarkup(String(code))}</Code><Message>${escapeMarkup(message)}</Message></Error>`,
  }),
}

const STORAGE_HEADERS = { 'Content-Type': 'application/xml', Server: 'CorvaneQBS' }

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, mark => `&#${mark.charCodeAt(0)};`)
}
