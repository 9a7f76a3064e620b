import { Refusal } from './answers.ts'

// The fields of a body may contain anything. These functions convert them into what an endpoint needs, or refuse the
// request.

/**
 * Reads a text; numbers are converted. If the field is missing, returns `fallback`. Without a fallback, the request is
 * refused.
 */
export function textField(record: Record<string, any>, name: string, fallback?: string): string {
  const value = record[name] ?? fallback
  if (typeof value === 'number') return String(value)
  if (typeof value !== 'string') throw badField(name)
  return value
}

/**
 * Reads a number, also from a text. An empty text counts as missing. Numbers that are too large to be exact are
 * refused, since reading them from the database would fail.
 */
export function numberField(record: Record<string, any>, name: string, fallback?: number): number {
  const given = record[name]
  const value = given === undefined || given === null || given === '' ? fallback : Number(given)
  if (value === undefined || !(Math.abs(value) <= Number.MAX_SAFE_INTEGER) || typeof given === 'object') {
    if (given === null && fallback !== undefined) return fallback
    throw badField(name)
  }
  return value
}

/**
 * Reads the time of a file, in ms. Returns 0 if the time is missing or impossible, since disks may contain any time.
 */
export function timeField(record: Record<string, any>, name: string): number {
  return new Date(Number(record[name])).getTime() || 0
}

/** Reads a list of texts. In a query, they are joined by ",". */
export function listField(record: Record<string, any>, name: string, fallback?: string[]): string[] {
  const value = record[name] ?? fallback
  if (typeof value === 'string') return value === '' ? [] : value.split(',')
  if (!Array.isArray(value) || value.some(item => typeof item !== 'string' && typeof item !== 'number')) {
    throw badField(name)
  }
  return value.map(String)
}

/** Reads a switch: true, 1, "1" and "true" mean on, everything else means off. */
export function flagField(record: Record<string, any>, name: string): boolean {
  return ['true', '1'].includes(String(record[name]))
}

/** Decodes percent-encoded text. A text with broken percent signs is returned unchanged. */
export function decodeText(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

function badField(name: string): Refusal {
  return new Refusal(14007, `field ${name} is missing or faulty`)
}
