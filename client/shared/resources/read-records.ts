/**
 * Describes the fields that contain lists or records: `[{ … }]` stands for a list of records, `['']` for a list of
 * texts, and `{ … }` for a record. All other fields contain single values.
 */
export interface RecordForm {
  readonly [member: string]: RecordForm | readonly [RecordForm | '']
}

type Members = Record<string, any>

/**
 * Leaves out values of the wrong type, since one of them could break every screen that uses the record. Where a list is
 * expected, a single value counts as a list with one entry.
 */
export const readRecords = (given: unknown, form: RecordForm): Members[] =>
  [given].flat().flatMap(one => readRecord(one, form) ?? [])

function readRecord(given: unknown, form: RecordForm): Members | undefined {
  if (typeof given !== 'object' || given === null || Array.isArray(given)) return undefined
  const members = Object.entries(given).map(([name, value]) => [name, readMember(value, form[name])] as const)
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

function readMember(value: unknown, form: RecordForm[string] | undefined): unknown {
  if (value === null) return undefined
  if (form === undefined) return isPlain(value) ? value : undefined
  if (!isList(form)) return readRecord(value, form)
  return form[0] === '' ? [value].flat().filter(isPlain).map(String) : readRecords(value, form[0])
}

const isPlain = (value: unknown) => typeof value !== 'object'
const isList = (form: RecordForm[string]): form is readonly [RecordForm | ''] => Array.isArray(form)
