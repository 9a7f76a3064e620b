/** "app=…&ud=…" of a request for the monitoring gateway. The user id in it was encoded twice. */
export function readHeader(text: string): Record<string, string> {
  const header: Record<string, string> = {}
  for (const pair of text.split('&')) {
    const mark = pair.indexOf('=')
    if (mark > 0) header[pair.slice(0, mark)] = decode(pair.slice(mark + 1))
  }
  return header
}

/** One JSON text a line; the main process sends all of it URL-encoded. What is no record comes back as its text. */
export function readLogs(body: string): (Record<string, unknown> | string)[] {
  const text = body.startsWith('%') ? decode(body) : body
  return text
    .split('\n')
    .filter(line => line.trim() !== '')
    .map(line => {
      try {
        const log = JSON.parse(line)
        return typeof log === 'object' && log !== null ? log : line
      } catch {
        return line
      }
    })
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
