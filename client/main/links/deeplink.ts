export const DEEPLINK_SCHEME = 'vemloclouddrive'

const PREFIX = `${DEEPLINK_SCHEME}://`
const MAX_LENGTH = 2048

interface ParsedLink {
  readonly action: string
  readonly payload: Readonly<Record<string, string>>
}

/** Returns null for a text that can't be decoded, or that is no link with the client's own scheme. */
export function parseLink(url: string): ParsedLink | null {
  if (!url.startsWith(PREFIX) || url.length > MAX_LENGTH) return null
  const [address = '', query = ''] = url.split('?')
  try {
    const pairs = query
      .split('&')
      .map(pair => pair.split('='))
      .filter(([key, value]) => key && value)
      .map(([key, value]) => [key, decodeURIComponent(value!)])
    return { action: address.slice(PREFIX.length).replace(/\/$/, ''), payload: Object.fromEntries(pairs) }
  } catch {
    return null
  }
}

/** Returns the first "vemloclouddrive://" link in the command line with which the client was started. */
export function linkAmong(argv: readonly string[], platform = process.platform): string | undefined {
  const link = argv.find(arg => arg.startsWith(PREFIX))
  // Windows adds a slash after the first word of the link, as if this word were a host name. Remove the slash.
  return platform === 'win32' ? link?.replace(/^(\w+:\/\/\w+)\/(?=.)/, '$1') : link
}
