import { mkdir, readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, parse } from 'node:path'
import { BizError } from '#shared/errors/biz-error.ts'
import { SafeFiles } from '#shared/safe-files.ts'
import { fileOperations } from '#shell/threads'
import { type BufferPair, closing, FileWriter, withBuffers } from './local-file.ts'
import type { ByteOrders, FetchOrder, FetchState, Prepared, PrepareOrder, RemoteFile } from './orders.ts'
import type { SendTransfer, TransferAnswer } from './request-paths.ts'
import type { Work } from './serve-orders.ts'
import { local, TEMP_FILE_LOST, VERSION_CHANGED, WRONG_ANSWER } from './transfer-errors.ts'
import type { FileIdentity, FilePort, PortFile, RequestType } from './types.ts'

type Paths = Record<RequestType, SendTransfer>

const REPORT_MS = 50
const NO_CACHE = 'no-store, no-cache, must-revalidate, proxy-revalidate, max-age=0'
const WHERE = 'downloadAtomicity'

const files = new SafeFiles(fileOperations)

interface OpenTemp {
  readonly file: PortFile
  readonly prepared: Prepared
}

/** Makes the temporary file, or finds the one of an earlier attempt. */
export async function prepareDownload(port: FilePort, order: PrepareOrder): Promise<Prepared> {
  const opened = await openTemp(port, order)
  if (!('file' in opened)) return opened.prepared
  await opened.file.close()
  return opened.prepared
}

/** One request. Whatever the file has taken when it fails has been told. */
export async function fetchRange(
  port: FilePort,
  paths: Paths,
  order: FetchOrder,
  work: Work<FetchState>,
): Promise<FetchState> {
  const { tempPath, from, to, fileSize, version, prepare } = order
  const opened = prepare
    ? await openTemp(port, prepare)
    : { file: await local('open', port.open(tempPath, 'r+')) }
  // The name is taken already: nothing is missing.
  if (!('file' in opened)) return { received: to - from, fileSize, version, ...opened }
  const { file, ...found } = opened
  return closing(file, () =>
    withBuffers(to - from, buffers => receive(file, buffers, paths, order, found, work)),
  )
}

async function receive(
  file: PortFile,
  buffers: BufferPair,
  paths: Paths,
  order: FetchOrder,
  found: { prepared?: Prepared },
  { signal, tell }: Work<FetchState>,
): Promise<FetchState> {
  const { url, from, to, requestType } = order
  const answer = await paths[requestType]({
    where: WHERE,
    url,
    headers: { 'cache-control': NO_CACHE, range: `bytes=${from}-${to - 1}` },
    successStatuses: [200, 206],
    signal,
  })
  const writer = new FileWriter(file, from, buffers)
  let lastReport = performance.now()
  let told = 0
  try {
    const remote = checkAnswer(answer, order)
    const state = () => ({ ...remote, ...found, received: writer.written })
    const report = () => {
      if (writer.written === told) return
      told = writer.written
      lastReport = performance.now()
      tell(state())
    }
    let length = 0
    try {
      for await (const chunk of answer.stream) {
        length += chunk.length
        if (length > to - from) throw wrongAnswer('more bytes than asked for')
        await writer.add(chunk)
        if (performance.now() - lastReport >= REPORT_MS) report()
      }
      await writer.flush()
    } catch (error) {
      // What came before the failure counts, unless the disk refuses it.
      await writer.flush().catch(() => {})
      report()
      throw error
    }
    if (length === to - from) return state()
    report()
    throw new BizError({ code: 'ECONNRESET', where: WHERE, message: 'the body was cut short' })
  } catch (error) {
    answer.cancel()
    throw error
  }
}

export async function probeLink(
  paths: Paths,
  { url, requestType }: { url: string; requestType: RequestType },
  signal: AbortSignal,
): Promise<RemoteFile> {
  const answer = await paths[requestType]({
    where: 'downloadSize',
    url,
    headers: { 'cache-control': NO_CACHE },
    signal,
  })
  answer.cancel()
  const length = answer.headers['content-length']
  if (!length) throw wrongAnswer('it names no length')
  return { fileSize: Number(length), version: versionOf(answer, Number(length)) }
}

export async function finishDownload({
  tempPath,
  path,
  size,
}: ByteOrders['finish']['args']): Promise<string> {
  const { size: length } = await local('stat', stat(tempPath))
  if (length !== size) {
    throw new BizError({ code: 'SIZE_MISMATCH', where: tempPath, message: `${length} of ${size} bytes` })
  }
  try {
    return await files.renameRetry(tempPath, path)
  } catch (thrown) {
    const error = thrown as NodeJS.ErrnoException
    throw new BizError(
      {
        name: 'RenameError',
        code: error.code ?? 'UNKNOWN',
        where: `path:${error.path};targetPath:${path};existC:${tempPath};`,
        message: `message:${error.message};nodeInfo:${await files.checkPathAccess(path)}`,
      },
      error,
    )
  }
}

/** Refuses an answer that would put wrong bytes into the file. */
function checkAnswer(answer: TransferAnswer, { from, to, fileSize, version }: FetchOrder): RemoteFile {
  let size = Number(answer.headers['content-length'] ?? Number.NaN)
  if (answer.status === 206) {
    const range = /^bytes (\d+)-(\d+)\/(\d+|\*)$/.exec(answer.headers['content-range'] ?? '')
    if (Number(range?.[1] ?? Number.NaN) !== from) throw wrongAnswer('another range than asked for')
    size = range![3] === '*' ? fileSize : Number(range![3])
  } else if (from > 0 || to < fileSize) throw wrongAnswer('the whole file instead of a range')
  const remote = { fileSize: size, version: versionOf(answer, size) }
  if (size === fileSize && (version === '' || version === remote.version)) return remote
  throw new BizError({ code: VERSION_CHANGED, where: WHERE, message: `${fileSize} > ${size} bytes` })
}

function versionOf({ headers }: TransferAnswer, size: number): string {
  return headers['etag'] || `${size} ${headers['last-modified'] ?? ''}`
}

function wrongAnswer(what: string): BizError {
  return new BizError({ code: WRONG_ANSWER, where: WHERE, message: `the answer holds ${what}` })
}

/** Without a file when an earlier attempt had given it its final name. */
async function openTemp(port: FilePort, order: PrepareOrder): Promise<OpenTemp | { prepared: Prepared }> {
  const { tempPath, path, known, keep, fileSize } = order
  const existing = known || keep > 0 ? await local('open', openExisting(port, tempPath)) : undefined
  if (!existing) {
    const finishedAs = known && (await findFinished(path, known, fileSize))
    if (finishedAs) return { prepared: { file: known, finishedAs } }
    if (keep > 0) throw lost(tempPath)
  }
  const file = existing ?? (await local('open', create(port, tempPath)))
  try {
    const state = await local('stat', file.stat({ bigint: true }))
    const identity = { dev: String(state.dev), ino: String(state.ino) }
    if (keep > 0 && (state.size < keep || (known && !isSame(identity, known)))) throw lost(tempPath)
    if (keep === 0 && state.size > 0n) await local('truncate', file.truncate(0))
    return { file, prepared: { file: identity } }
  } catch (error) {
    await file.close()
    throw error
  }
}

function lost(path: string): BizError {
  return new BizError({ code: TEMP_FILE_LOST, where: path })
}

async function openExisting(port: FilePort, path: string): Promise<PortFile | undefined> {
  try {
    return await port.open(path, 'r+')
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

async function create(port: FilePort, path: string): Promise<PortFile> {
  try {
    return await port.open(path, 'w+')
  } catch (error) {
    if (!isMissing(error)) throw error
    await mkdir(dirname(path), { recursive: true })
    return port.open(path, 'w+')
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT'
}

/** The client may have ended between giving the file its final name and remembering that. */
async function findFinished(path: string, known: FileIdentity, size: number): Promise<string | undefined> {
  const { name, ext } = parse(path)
  const names = await readdir(dirname(path)).catch(() => [])
  for (const entry of names) {
    const isNumbered =
      entry.startsWith(name) &&
      entry.endsWith(ext) &&
      /^\(\d+\)$/.test(entry.slice(name.length, entry.length - ext.length))
    if (entry !== basename(path) && !isNumbered) continue
    const found = join(dirname(path), entry)
    const state = await stat(found, { bigint: true }).catch(() => undefined)
    if (!state?.isFile() || Number(state.size) !== size) continue
    if (isSame({ dev: String(state.dev), ino: String(state.ino) }, known)) return found
  }
  return undefined
}

function isSame(one: FileIdentity, other: FileIdentity): boolean {
  return one.dev === other.dev && one.ino === other.ino
}
