import type { ConnectionTransport } from 'puppeteer-core'
import { WebSocket } from 'ws'

const RESUME = 'Runtime.runIfWaitingForDebugger'

/**
 * Connects Puppeteer to a browser that the shell already controls. The shell stops each new page until its bridge is
 * installed. So only the shell may stop and continue pages, and Puppeteer must do neither.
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
  socket.on('error', () => {}) // a "close" event comes after each error
  return transport
}
