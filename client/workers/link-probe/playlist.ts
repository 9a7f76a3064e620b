/** The data that identifies the content of an HLS playlist. All addresses are absolute. */
export interface Playlist {
  readonly segments: readonly string[]
  /** Other playlists with the same film in other sizes. If there are any, this playlist itself has no segments. */
  readonly variants: readonly { readonly url: string; readonly pixels: number }[]
}

export function parsePlaylist(text: string, base: string): Playlist {
  const segments: string[] = []
  const variants: { url: string; pixels: number }[] = []
  let variant: string | undefined
  for (const line of text.split(/\r?\n/).map(line => line.trim())) {
    if (line.startsWith('#EXT-X-STREAM-INF:')) variant = line
    if (line === '' || line.startsWith('#')) continue
    const url = URL.parse(line, base)?.href
    if (!url) throw new Error('the playlist contains an invalid address')
    const [, width = 0, height = 0] = /[:,]RESOLUTION=(\d+)x(\d+)/i.exec(variant ?? '') ?? []
    if (variant) variants.push({ url, pixels: Number(width) * Number(height) })
    else segments.push(url)
    variant = undefined
  }
  return { segments, variants }
}

/** Finds lines with the addresses of keys, sound tracks and similar files. Ignores segments. */
export function findTagLines(text: string): { readonly uri: string; readonly tag_line: string }[] {
  return text
    .trim()
    .split('#')
    .slice(1)
    .flatMap(piece => {
      const tag_line = `#${piece.replace(/[\r\n]+/g, '')}`
      const uri = /URI="([^"]+)"/.exec(tag_line)?.[1]
      return uri && !uri.endsWith('.ts') ? [{ uri, tag_line }] : []
    })
}
