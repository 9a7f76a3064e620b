import type { TextSocket, TextSocketEvents } from '../types.ts'
import type { ClientParts } from './client.ts'
import { networkError } from './errors.ts'
import { createLookup } from './hosts.ts'

const CONNECT_TIMEOUT_MS = 15_000

export async function openTextSocket(
  { network, cookies, trust }: Pick<ClientParts, 'network' | 'cookies' | 'trust'>,
  address: string,
  events: TextSocketEvents,
): Promise<TextSocket> {
  // The package is loaded at the first connection, so that it doesn't delay the first window.
  const { WebSocket } = await import('ws')
  const url = new URL(address)
  const cookie = cookies.header(address.replace(/^ws/, 'http'))
  const options = {
    headers: { ...(cookie && { cookie }), ...(network.userAgent && { 'user-agent': network.userAgent }) },
    lookup: createLookup(network.loopbackHosts),
    handshakeTimeout: CONNECT_TIMEOUT_MS,
    ...(url.protocol === 'wss:' && { secureContext: trust() }),
  }
  const socket = new WebSocket(url, options)
  socket.on('message', data => events.text(String(data)))
  let opened = false
  let reason: unknown
  await new Promise<void>((done, fail) => {
    socket.on('open', () => {
      opened = true
      done()
    })
    // A "close" event follows each error. Its listener reports the error.
    socket.on('error', error => {
      reason = error
    })
    socket.on('close', code => {
      if (opened) events.closed(code)
      else fail(networkError(reason, url.host))
    })
  })
  return {
    send(text) {
      if (socket.readyState === socket.OPEN) socket.send(text)
    },
    close: () => socket.terminate(),
  }
}
