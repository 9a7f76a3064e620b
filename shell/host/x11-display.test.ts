import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { createSocketFolder } from './test-socket-folder.ts'
import { Display, SOCKETS } from './x11-display.ts'

const NUMBER = 3_000_000 + process.pid

/** Lets only one connection wait, as GNOME does on Wayland, and answers nobody for half a second. */
const BUSY_DISPLAY = `
  const { createServer } = require('node:net')
  const { parentPort } = require('node:worker_threads')
  const accepted = Buffer.from([1, 0, 0, 0, 0, 0, 10, 0, ...Buffer.alloc(40)])
  const server = createServer(program => program.once('data', () => program.write(accepted)).on('error', () => {}))
  server.listen({ path: '${SOCKETS}/X${NUMBER}', backlog: 1 }, () => {
    parentPort.postMessage('ready')
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)
  })`

beforeAll(createSocketFolder)

it('waits for a display that is too busy for another connection', async () => {
  const busy = new Worker(BUSY_DISPLAY, { eval: true })
  onTestFinished(async () => void (await busy.terminate()))
  await once(busy, 'message')
  const displays = await Promise.all(Array.from({ length: 8 }, () => Display.open(`:${NUMBER}`)))
  for (const display of displays) display.close()
  expect(displays).toHaveLength(8)
})
