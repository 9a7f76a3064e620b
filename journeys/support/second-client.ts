import type { ConnectionTransport } from 'puppeteer-core'
import { WebSocket } from 'ws'

const RESUME = 'Runtime.runIfWaitingForDebugger'

/**
 * Connects puppeteer to a browser that the shell controls as well. Both of them could hold each new page until they are
 * ready. But the page starts as soon as one of them lets it go, perhaps before the shell has installed its bridge. So
 * only the shell may hold pages.
 */
export async function connectAsSecond(address: string): Promise<ConnectionTransport> {
  const socket = new WebSocket(address, { perMessageDeflate: false, maxPayload: 256 * 1024 * 1024 })
  await new Promise<void>((done, fail) => {
    socket.once('open', () => done())
    socket.once('error', fail)
  })
  const transport: ConnectionTransport = {
    send(text) {
      const message = JSON.parse(text)
      if (message.method === RESUME) {
        const answer = { id: message.id, sessionId: message.sessionId, result: {} }
        setImmediate(() => transport.onmessage?.(JSON.stringify(answer)))
        return
      }
      if (message.method === 'Target.setAutoAttach') message.params.waitForDebuggerOnStart = false
      socket.send(JSON.stringify(message))
    },
    close: () => socket.close(),
  }
  socket.on('message', data => transport.onmessage?.(data.toString()))
  socket.on('close', () => transport.onclose?.())
  socket.on('error', () => {}) // "close" follows
  return transport
}
