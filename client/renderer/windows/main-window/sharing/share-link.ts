import { EFileType } from '#shared/enumeration.ts'
import { envConfig } from '#shared/env-config.ts'
import { getFileExt } from '#shared/file-types/extensions.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'
import { safeDecodeURIComponent } from '#shared/url.ts'
import { shell } from '#shell/page'
import type { DriveFile } from '../../../api/drive-file.ts'

/** Longer texts are no messages with a link in them, but what somebody works on. */
const LONGEST_TEXT = 3000

export interface ParsedShareLink {
  /** Absent when the text holds no link to a share. */
  readonly pwdid?: string | undefined
  readonly passcode?: string
  /** Everything else in the link's query. */
  readonly query?: Readonly<Record<string, string>>
}

export const readClipboardText = (): Promise<string> => shell.clipboard.readText(LONGEST_TEXT)

/** Reads the first link to a share of this service. Links of other sites are passed over, whatever they look like. */
export function parseShareLink(text: string): ParsedShareLink {
  const short = text.slice(0, LONGEST_TEXT)
  // As a whole it is seldom encoded, and decoding a plain link would cut names with blanks or "&" in it.
  return findLink(short) ?? findLink(safeDecodeURIComponent(short)) ?? {}
}

function findLink(text: string): ParsedShareLink | undefined {
  const starts = [envConfig.cloudPanUrl, envConfig.bizFastHost]
    .filter(Boolean)
    .map(host => RegExp.escape(`${host}/s/`))
  const found = new RegExp(`(?:${starts.join('|')})([0-9A-Za-z]+)(%3F)?(?:\\?(\\S+))?`, 'i').exec(text)
  if (!found || found[2]) return undefined
  const query = Object.fromEntries(new URLSearchParams(found[3]?.split('#')[0]))
  // What follows without a blank, "，密码…", is no part of it.
  const passcode = /^[0-9A-Za-z]*/.exec(query['_c'] ?? '')![0]
  return { pwdid: found[1], passcode, query }
}

/** The fields that analytics gets of a share. */
export function getShareLogParams(
  firstFile: Partial<DriveFile> | undefined,
  [file]: readonly DriveFile[],
): Record<string, string | number> {
  const nodename = file?.file_name ?? ''
  const isFolder = firstFile?.file_type === EFileType.FOLDER
  return {
    file_type: firstFile ? getFileTypeKey(firstFile) : EFileTypeKey.OTHERS,
    size: (file?.size ?? 0) / 1024 ** 2,
    file_id: firstFile?.fid ?? '',
    suffix: isFolder ? `dir:${nodename}` : getFileExt(nodename),
    nodename,
  }
}
