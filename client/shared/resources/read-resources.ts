import type { ResourceItem, ResourceMap } from './groups.ts'

const LISTS = ['items', 'list', 'subtitle_data', 'guides', 'default_title', 'act_assets']
const TEXT_LISTS = ['member_type', 'pages', 'click_data', 'act_explain', 'entry', 'vipTypes']
const RECORDS = ['button', 'act', 'info', 'operation_info', 'right_info']

/**
 * The operator writes these by hand, and one odd member would stop every screen that reads it. What is null, or of
 * another form than its readers expect, counts as not given; of a list the sound entries are left.
 */
export function readResources(given: unknown): ResourceMap {
  if (!isRecord(given)) return {}
  return Object.fromEntries(Object.entries(given).map(([key, groups]) => [key, readRecords(groups)]))
}

/** A single record may stand for a list. */
export const readRecords = (given: unknown): ResourceItem[] => [given].flat().filter(isRecord).map(readRecord)

function readRecord(record: object): ResourceItem {
  const members = Object.entries(record).map(([name, value]) => [name, readMember(name, value)] as const)
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

function readMember(name: string, value: unknown): unknown {
  if (value === null) return undefined
  if (LISTS.includes(name)) return readRecords(value)
  if (TEXT_LISTS.includes(name)) return [value].flat().filter(isPlain).map(String)
  if (RECORDS.includes(name)) return isRecord(value) ? readRecord(value) : undefined
  return isPlain(value) ? value : undefined
}

const isPlain = (value: unknown) => typeof value !== 'object'
const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
