import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { OpeningQueue, type OpeningRequest } from './opening-queue.ts'

let done: string[]
let queue: OpeningQueue<OpeningRequest>

beforeEach(() => {
  vi.useFakeTimers()
  done = []
  queue = new OpeningQueue({
    open: ({ name }) => void done.push(name),
    close: name => void done.push(`-${name}`),
  })
})
afterEach(() => void vi.useRealTimers())

const push = (name: string, bizLevel?: number) => queue.push({ name, bizLevel })
const turn = () => vi.advanceTimersByTime(1)

it('opens one dialog at a time, the one with the highest level first', () => {
  push('a', 5)
  push('b', 11)
  push('c', 5)
  push('d')
  expect(done).toEqual([])
  turn()
  expect(done).toEqual(['b'])
  push('late', 99)
  turn()
  queue.close('other')
  expect(done).toEqual(['b', '-other'])
  queue.close('b')
  queue.close()
  queue.close()
  expect(done.slice(2)).toEqual(['-b', 'late', '-late', 'a', '-a', 'c'])
})

it('waits up to two seconds for a dialog that was announced, and opens no other dialog meanwhile', () => {
  queue.book('a')
  vi.advanceTimersByTime(500)
  push('b', 1)
  turn()
  expect(done).toEqual([])
  push('a', 9)
  turn()
  expect(done).toEqual(['a'])
  queue.close()

  queue.close()
  done = []
  queue.book('never')
  push('c')
  vi.advanceTimersByTime(1999)
  expect(done).toEqual([])
  turn()
  expect(done).toEqual(['c'])
})

it('forgets all waiting requests when it is cleared', () => {
  push('a')
  push('b')
  turn()
  queue.clear()
  push('c')
  turn()
  expect(done).toEqual(['a', '-a', 'c'])
})
