import type { ResourceMap } from './groups.ts'
import { type RecordForm, readRecords } from './read-records.ts'

const ACTIVITY_OR_GUIDE: RecordForm = {
  member_type: [''],
  subtitle_data: [{}],
  right_info: { act_assets: [{}] },
}
const ITEM: RecordForm = {
  member_type: [''],
  list: [ACTIVITY_OR_GUIDE],
  pages: [''],
  button: { click_data: [''] },
  act: { act_explain: [''] },
  info: { guides: [{}] },
  operation_info: {},
  default_title: [{}],
}

/** Reads the operator's settings for a user, and leaves out values that could break a screen. */
export function readResources(given: unknown): ResourceMap {
  const keys = Object.entries(Object(given))
  return Object.fromEntries(keys.map(([key, groups]) => [key, readRecords(groups, { items: [ITEM] })]))
}
