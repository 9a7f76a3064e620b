/**
 * Names the fields of a record that contain lists or other records: `[{ … }]` stands for a list of records, `['']` for
 * a list of texts, and `{ … }` for a record. All other fields must contain single values, such as a number or a text.
 */
export interface RecordForm {
  readonly [member: string]: RecordForm | readonly [RecordForm | '']
}

type Members = Record<string, any>

/**
 * Reads records, and leaves out fields and list entries of the wrong type. Some records are written by hand, and a
 * single mistake could break every screen that uses them. Where a list is expected, a single value counts as a list
 * with one entry.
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
