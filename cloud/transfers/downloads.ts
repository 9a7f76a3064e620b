import { createHmac } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { type Answer, type Form, RANGE_REFUSED, Refusal, storageForm } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { decodeText, listField } from '../core/fields.ts'
import type { CloudRequest } from '../core/request.ts'
import type { Content, Files } from '../files/index.ts'
import type { Lanes } from '../storage/lanes.ts'
import { sendFile } from '../storage/send-file.ts'

/** The transfer processes send only files of at least this size. Smaller downloads wouldn't become faster. */
const LARGE = 8 * 1024 * 1024
const MOST_LINKS = 300
const FORBIDDEN_RISK = 3

const PATH = '/download/'

/** Makes download links for contents, and answers the requests to these links. */
export class Downloads {
  private readonly cloud: Cloud
  private readonly files: Files
  private readonly lanes: Lanes
  private readonly key: Buffer
  private readonly lifeMs: () => number

  constructor(cloud: Cloud, files: Files, lanes: Lanes) {
    this.cloud = cloud
    this.lanes = lanes
    this.files = files
    this.key = cloud.secret('downloads')
    this.lifeMs = cloud.settings.define('download_link_life', 4 * 3_600_000)

    cloud.drive('POST /1/clouddrive/file/download', request => this.links(request), {
      waits: true,
    })
    cloud.add(downloadForm, `GET ${PATH}:content`, request => this.send(request), { waits: true })
    lanes.add({
      matches: ({ method, path }) => method === 'GET' && path.startsWith(PATH),
      form: downloadForm,
      handler: async request => {
        const { status, headers, file } = await this.plan(request)
        return file.path === undefined ? undefined : { status, headers, file: { ...file, path: file.path } }
      },
    })
  }

  /**
   * Returns an address at which one user can download `content` for some hours. With `name`, browsers save the file
   * under this name.
   */
  link(uid: string, { id, size }: Pick<Content, 'id' | 'size'>, name?: string): string {
    const { drive } = this.cloud.addresses
    const end = Math.floor((this.cloud.now() + this.lifeMs()) / 1000)
    const host = size < LARGE ? drive : this.lanes.via(drive)
    const url = `${host}${PATH}${id}?auth_key=${end}-${this.sign(uid, id, end)}`
    if (name === undefined) return url
    const saving = `attachment;filename=${encodeURIComponent(name)}`
    return `${url}&response-content-disposition=${encodeURIComponent(saving)}`
  }

  /**
   * Returns a download address for each file. Large files are sent by separate processes. If one of the files is large,
   * this first starts these processes.
   */
  async saveLinks(uid: string, wanted: readonly { content: Content; name: string }[]): Promise<string[]> {
    if (wanted.some(({ content }) => content.size >= LARGE)) await this.lanes.open()
    return wanted.map(({ content, name }) => this.link(uid, content, name))
  }

  private async links({ uid, body }: CloudRequest) {
    const fids = listField(body, 'fids')
    if (fids.length === 0 || fids.length > MOST_LINKS)
      throw new Refusal(14007, `1 to ${MOST_LINKS} files at a time`)
    const rows = fids.map(fid => this.files.tree.need(uid, fid))
    if (rows.some(({ size }) => size >= LARGE)) await this.lanes.open()
    const data = rows.map(row => {
      if (row.file_type !== 1) throw new Refusal(21001, 'not a file')
      if (row.risk_type === FORBIDDEN_RISK) throw new Refusal(22001, 'the file may not be downloaded')
      const { fid, file_name, size, pdir_fid, format_type, thumbnail, file_source } = this.files.describe(row)
      return {
        fid,
        file_name,
        size,
        pdir_fid,
        download_url: this.link(uid, { id: row.content, size }),
        format_type,
        ...(thumbnail && { thumbnail }),
        file_source,
      }
    })
    return { data }
  }

  private async send(request: CloudRequest): Promise<void> {
    const { response } = request
    const { status, headers, content, file } = await this.plan(request)
    response.writeHead(status, headers)
    if (file.path !== undefined) await sendFile({ ...file, path: file.path }, response)
    else await pipeline(await this.files.contents.read(content, file.from, file.to), response)
  }

  /**
   * Finds out which headers and which bytes to send. `file.path` is undefined if there is no file, because the bytes
   * are generated while they are sent.
   */
  private async plan({ raw, session, path, query }: CloudRequest) {
    const id = path.slice(PATH.length)
    // The client renews its login after this answer, and tries again.
    if (!session) throw new Refusal('', 'Precondition Failed', { status: 412 })
    const [end = '', sign] = (query['auth_key'] ?? '').split(/-(.*)/s)
    if (sign !== this.sign(session.uid, id, Number(end)) || Number(end) * 1000 <= this.cloud.now())
      throw new Refusal('AccessDenied', 'the link has ended or is for somebody else', { status: 403 })
    const content = this.files.contents.get(id)
    if (!content) throw new Refusal('NoSuchKey', 'the file is gone', { status: 404 })

    const range = readRange(raw.headers.range, content.size)
    const [from, to] = range ?? [0, content.size]
    return {
      status: range ? 206 : 200,
      headers: {
        ...DOWNLOAD_HEADERS,
        'Content-Length': String(to - from),
        ETag: `"${id}"`,
        'Content-Disposition': disposition(query['response-content-disposition']),
        ...(range && { 'Content-Range': `bytes ${from}-${to - 1}/${content.size}` }),
      },
      content: id,
      file: { path: await this.files.contents.path(id), from, to },
    }
  }

  private sign(uid: string, content: string, end: number): string {
    return createHmac('sha256', this.key).update(`${uid} ${content} ${end}`).digest('base64url')
  }
}

const SERVER = { Server: 'CorvaneQBS' }
const DOWNLOAD_HEADERS = {
  ...SERVER,
  'Content-Type': 'application/octet-stream',
  'Accept-Ranges': 'bytes',
  'Cache-Control': 'private, no-store',
}

/**
 * Answers in the same form as the storage, which sends errors as XML. Errors without a code are sent as plain text,
 * since clients read only the status of such an answer.
 */
export const downloadForm: Form = {
  ...storageForm,
  refuse: (refusal): Answer =>
    refusal.code === ''
      ? {
          status: refusal.status,
          headers: { ...SERVER, 'Content-Type': 'text/plain' },
          body: refusal.message,
        }
      : storageForm.refuse(refusal),
}

/**
 * Returns the position of the first requested byte, and the position after the last one. Returns undefined if the whole
 * file is requested.
 */
export function readRange(header: string | undefined, size: number): [number, number] | undefined {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '')
  // If a "Range" header doesn't ask for exactly one range of bytes, it is ignored, and the whole file is sent. Other
  // web servers do the same.
  if (!match || (match[1] === '' && match[2] === '')) return undefined
  const [, first, last] = match as unknown as [string, string, string]
  const from = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const to = first === '' || last === '' ? size : Math.min(Number(last) + 1, size)
  if (from >= to) throw new Refusal('', RANGE_REFUSED, { status: 416 })
  return [from, to]
}

function disposition(wish = ''): string {
  const name = /filename=([^;]*)/.exec(wish)?.[1]
  // The name is encoded again, since text from an address must not get into the headers as it is.
  return name ? `attachment; filename*=UTF-8''${encodeURIComponent(decodeText(name))}` : 'attachment'
}
