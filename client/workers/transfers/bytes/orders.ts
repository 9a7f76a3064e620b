import type { HttpPortRequest, HttpPortResponse } from '#shared/request/index.ts'
import type { ChosenFolder } from './chosen-folder.ts'
import type { FileHashes, FileIdentity, FileLook, FolderEntry, LocalFile, RequestType } from './types.ts'

/** What a byte thread does when asked. It answers an order when everything that the order had opened is closed. */
export interface ByteOrders {
  /** Fetches a range into the temporary file. */
  fetch: { args: FetchOrder; event: FetchState; result: FetchState }
  /** All steps for a small file at once: waking a thread costs more than the file. */
  fetchSmall: { args: FetchSmallOrder; event: FetchState; result: FetchState & { path: string | null } }
  prepare: { args: PrepareOrder; event: never; result: Prepared }
  /** Gives the complete file its final name. Null: this disk has no hard links, and the next two do it. */
  finish: {
    args: {
      tempPath: string
      path: string
      folder: ChosenFolder | undefined
      size: number
      finalPath: string | undefined
    }
    event: never
    result: string | null
  }
  findFreePath: { args: { path: string }; event: never; result: string }
  /** `isOwn`: an empty file of that name is a placeholder from before. False: somebody else has taken it. */
  moveTo: {
    args: { tempPath: string; path: string; folder: ChosenFolder | undefined; isOwn: boolean }
    event: never
    result: boolean
  }
  /** Length and version of what a link leads to. */
  probe: { args: { url: string; requestType: RequestType }; event: never; result: RemoteFile }
  /** Sends a range of a local file as the body of a PUT. Events count the bytes read since the last one. */
  sendPart: { args: SendPartOrder; event: number; result: { etag: string } }
  sendForm: { args: SendFormOrder; event: never; result: null }
  /** A request to the storage with a short body. */
  ask: { args: StorageRequest & { body?: string }; event: never; result: { text: string } }
  /** Any other request, whatever the service answers. */
  request: { args: HttpPortRequest; event: never; result: HttpPortResponse }
  hashFile: { args: LocalFile; event: never; result: FileHashes }
  /** `within`: fails with `LEADS_OUT` where a link leads out of this folder. */
  lookAt: { args: { path: string; within: string | undefined }; event: never; result: FileLook }
  readShotTime: { args: { path: string }; event: never; result: number | undefined }
  /** Events bring what stands in it. */
  readFolder: { args: { path: string; within: string }; event: FolderEntry[]; result: null }
}

export interface HashOrders {
  /** Events tell the state at each part's end, the result is the digest, or the last state when `end` is not the file's. */
  hash: { args: HashOrder; event: HashProgress; result: string }
}

/** Each name with what goes in, what is told meanwhile, and what comes out. */
export type OrderTable<T> = { [K in keyof T]: { args: unknown; event: unknown; result: unknown } }

export interface RemoteFile {
  readonly fileSize: number
  readonly version: string
}

export interface PrepareOrder {
  readonly tempPath: string
  readonly path: string
  /** The file of the attempt before. */
  readonly known?: FileIdentity
  /** How many bytes of an earlier attempt the file must hold: with fewer the order fails. 0 begins anew. */
  readonly keep: number
  readonly fileSize: number
  readonly folder: ChosenFolder | undefined
  readonly finalPath: string | undefined
}

export interface Prepared {
  readonly file: FileIdentity
  /** An earlier attempt had completed the file: this is its final name. */
  readonly finishedAs?: string
}

export interface FetchOrder {
  readonly tempPath: string
  readonly url: string
  readonly requestType: RequestType
  readonly from: number
  readonly to: number
  readonly fileSize: number
  /** Empty: none is known yet. */
  readonly version: string
}

/** `from` is also the length that the file must have; then nothing is fetched when it is complete. */
export interface FetchSmallOrder extends FetchOrder {
  readonly taskId: string
  readonly path: string
  readonly folder: ChosenFolder | undefined
  readonly finalPath: string | undefined
  /** Look for what earlier attempts have left. */
  readonly wasStarted: boolean
}

export interface FetchState extends RemoteFile {
  /** Written to the file, from the start of the range on. */
  readonly received: number
}

interface StorageRequest {
  readonly where: string
  readonly method: string
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  readonly requestType: RequestType
}

interface SendPartOrder extends StorageRequest {
  readonly file: LocalFile
  readonly start: number
  readonly end: number
}

export interface SendFormOrder {
  readonly file: LocalFile
  readonly url: string
  readonly fields: Readonly<Record<string, string>>
  readonly type: string
  readonly requestType: RequestType
}

interface HashOrder {
  readonly path: string
  readonly partSize: number
  readonly from: number
  /** At `from`, as hexadecimal digits; not needed at the start of the file. */
  readonly state: string
  readonly end: number
  readonly fileSize: number
}

interface HashProgress {
  readonly offset: number
  readonly state: string
}
