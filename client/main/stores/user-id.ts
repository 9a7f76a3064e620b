/** The id when it can be part of a file name, else nothing: it comes from a page, and that had it from a reply. */
export function asUserId(value: unknown): string | null {
  const text = typeof value === 'number' ? String(value) : value
  return typeof text === 'string' && /^[\w-]+$/.test(text) ? text : null
}
