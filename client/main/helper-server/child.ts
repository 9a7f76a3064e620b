// The helper server's process. It serves no other program, so it opens no port and never says "listen".
import type { FromHelper } from './messages.ts'

const tell = (message: FromHelper) => void process.send?.(message)

process.on('uncaughtException', ({ name, message }) => tell({ type: 'error', data: { name, message } }))
// The channel keeps the process alive, and it ends with the client.
process.on('message', () => {})
process.on('disconnect', () => process.exit())
tell({ type: 'performance', data: { name: 'start', timestamp: Date.now() } })
