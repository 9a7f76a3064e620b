import { extname } from 'node:path'
import { sanitizeFileName } from '#shared/paths.ts'

// File systems take 255 bytes, and a taken name still gets a number.
const MOST_BYTES = 250

/** A name of the drive as it may stand on this disk: there it can hold 250 characters of three bytes each. */
export function toLocalName(name: string): string {
  const clean = sanitizeFileName(name)
  if (Buffer.byteLength(clean) <= MOST_BYTES) return clean
  const extension = Buffer.byteLength(extname(clean)) <= 32 ? extname(clean) : ''
  const room = MOST_BYTES - Buffer.byteLength(extension)
  let stem = ''
  let used = 0
  for (const character of clean.slice(0, clean.length - extension.length)) {
    used += Buffer.byteLength(character)
    if (used > room) break
    stem += character
  }
  return stem + extension
}
