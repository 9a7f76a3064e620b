import { decodeText } from '../core/fields.ts'

/**
 * Reads the parameters of a request to the monitoring gateway, such as "app=…&ud=…". Clients encode the user id (`ud`)
 * twice, so it must be decoded a second time here.
 */
export function readHeader(text: string): Record<string, string> {
  const header: Record<string, string> = {}
  for (const pair of text.split('&')) {
    const mark = pair.indexOf('=')
    if (mark > 0) header[pair.slice(0, mark)] = decodeText(pair.slice(mark + 1))
  }
  return header
}

/**
 * Reads the log records of a client, one JSON record in each line. Other lines are returned as strings. The client's
 * main process URL-encodes the whole text.
 */
export function readLogs(body: string): (Record<string, unknown> | string)[] {
  const text = body.startsWith('%') ? decodeText(body) : body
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
