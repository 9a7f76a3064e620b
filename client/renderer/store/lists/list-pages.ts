import type { DriveFile } from '../../api/drive-file.ts'
import type { PageMetadata, PageRequest } from '../../api/files.ts'
import type { ListKey } from './file-model-state.ts'
import type { ListState } from './list-state.ts'

/** What a list was asked for; all its pages answer the same. */
export interface Question {
  readonly listType: ListKey
  readonly sort: readonly string[]
  readonly size: number
  /** Folder */
  readonly fid?: string
  readonly searchKey?: string
  /** Where pictures come from, when not from everywhere. */
  readonly source?: readonly string[] | undefined
  /** Which records, as a query. */
  readonly filter?: string | undefined
}

export interface Page {
  readonly rows: readonly DriveFile[]
  /** Of the whole list. */
  readonly total: number
  /** Lists that are asked for by time tell it; for the others it follows from the total. */
  readonly hasMore?: boolean
  readonly tagsMenu?: ListState['tagsMenu']
  readonly recentUpdateFolders?: readonly string[]
}

/** `before`: the rows that the page goes on from. */
export type Loader = (question: Question, page: number, before: readonly DriveFile[]) => Promise<Page>

export const pageOf = ({ size, sort }: Question, page: number): PageRequest => ({
  page,
  size,
  sort,
  needTotalNum: 1,
})

interface ListAnswer<Row> {
  readonly data: { readonly list?: readonly Row[] }
  readonly metadata?: PageMetadata
}

export function readPage<Row = DriveFile>({ data, metadata }: ListAnswer<Row>) {
  // A gateway's text in place of the service's record: an empty folder would be a lie.
  if (typeof data !== 'object' || data === null) throw new Error('The answer holds no list')
  const rows = data.list ?? []
  // One name that is no text would end the page that draws it.
  if (rows.some(row => typeof ((row as DriveFile).file_name ?? '') !== 'string'))
    throw new TypeError('A name in the list is no text')
  return { rows, total: metadata?._total ?? rows.length }
}
