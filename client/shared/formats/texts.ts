import { formatSizeSpaced } from './numbers.ts'
import { clockText, formatTimestamp } from './times.ts'

const ENTITIES: Readonly<Record<string, string>> = { quot: '"', '#39': "'", lt: '<', gt: '>' }

/** Only these four; the service escapes nothing else in names. */
export function unescapeHtml(text: string): string {
  return text.replace(/&(quot|#39|lt|gt);/gi, (_, name: string) => ENTITIES[name.toLowerCase()]!)
}

/** They turn what follows around: with one of them, a program's name ends in "jpg" for whoever reads it. */
export const TURNING_MARKS = /[\u202a-\u202e\u2066-\u2069]/g
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc]/

/** As it is spelled, whatever it would rather look like. Services write null for a name that is not there. */
export function spelledName(name?: string | null): string {
  return (name ?? '').replace(TURNING_MARKS, '')
}

/** A name in a sentence. One in Arabic or Hebrew stands apart, or the words behind it would change places. */
export function quotedName(name: string): string {
  const spelled = spelledName(name)
  return RIGHT_TO_LEFT.test(spelled) ? `“\u2068${spelled}\u2069”` : `“${spelled}”`
}

const MOST_IN_MESSAGE = 40

/** For messages that are soon gone. The end of a long name tells it apart, and must not hide what follows. */
export function quotedShortName(name: string): string {
  const characters = [...spelledName(name)]
  if (characters.length <= MOST_IN_MESSAGE) return quotedName(name)
  const half = MOST_IN_MESSAGE / 2
  return quotedName(`${characters.slice(0, half).join('')}…${characters.slice(1 - half).join('')}`)
}

/** The first of several names. */
export function listNames(names: readonly string[], total: number): string {
  return `${names.map(spelledName).join('、')}${total > names.length ? '等' : ''}`
}

export function digitsOnly(text: string): string {
  return text.replace(/\D/g, '')
}

export function hasOptionValue(value: unknown, options: readonly { value: unknown }[]): boolean {
  return options.some(option => option.value === value)
}

const TIME_FIELDS: readonly string[] = ['updated_at', 'created_at', 'l_created_at', 'l_updated_at']

/** A field of a file as its details show it. */
export function formatLocalField(name: string, record: Readonly<Record<string, any>>): string {
  const value = record[name]
  if (!value) return ''
  if (name === 'size') return formatSizeSpaced(value)
  if (TIME_FIELDS.includes(name)) return formatTimestamp(value)
  if (name !== 'duration') return String(value)
  if (!(value > 0)) return ''
  const seconds = Math.floor(value)
  return clockText([Math.floor(seconds / 60), seconds % 60])
}
