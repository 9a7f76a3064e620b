import type { DriveFile } from '../../../api/drive-file.ts'
import { getAdvancedPreview } from '../../../api/files.ts'

/** Links to pictures end some time later. */
const HOLDS_MS = 1_500_000
const NEIGHBOURS = 15

interface PictureOrder {
  /** Of one folder; of the whole drive without it. */
  readonly parentDirFid?: string
  /** "updated_at:desc" */
  readonly sort?: string
}

const records = new Map<string, { readonly record: DriveFile; readonly until: number }>()

/** The file with its preview link, as long as that holds. */
export function getPreviewRecord(fid: string): DriveFile | undefined {
  const known = records.get(fid)
  return known && known.until > Date.now() ? known.record : undefined
}

export const forgetPreviewRecord = (fid: string) => void records.delete(fid)

/** Fetches the links of a file and of those that follow it. Returns them in their order. */
export async function fetchPreviewRecords(
  file: DriveFile,
  direction: 'before' | 'after',
  { parentDirFid, sort = 'l_created_at:desc' }: PictureOrder,
): Promise<readonly DriveFile[]> {
  const field = sort.split(':')[0] as keyof DriveFile
  const found = await getAdvancedPreview({
    parentDirFid,
    category: 'image',
    sort,
    size: NEIGHBOURS,
    curFid: file.fid,
    curValue: file[field] as string | number | undefined,
    direction,
  })
  const now = Date.now()
  const until = now + HOLDS_MS
  for (const [fid, known] of records) if (known.until <= now) records.delete(fid)
  for (const record of found) records.set(record.fid, { record, until })
  return found
}
