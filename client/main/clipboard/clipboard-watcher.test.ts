import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ClipboardWatcher } from './clipboard-watcher.ts'

let changes = 0
let reads: PromiseWithResolvers<string>[] = []
let change: () => void
const watcher = () =>
  new ClipboardWatcher(
    {
      readText() {
        reads.push(Promise.withResolvers())
        return reads.at(-1)!.promise
      },
      writeText: async () => {},
      onChange(listener) {
        change = listener
        return () => {}
      },
    },
    () => changes++,
  )
const answer = async (text: string) => {
  reads.at(-1)!.resolve(text)
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(() => {
  vi.useFakeTimers()
  changes = 0
  reads = []
})
afterEach(() => void vi.useRealTimers())

it('reports the first text, and each later text that differs from the last one', async () => {
  watcher().start()
  await answer('')
  expect(changes).toBe(1)
  for (const [text, count] of [
    ['a', 2],
    ['a', 2],
    ['', 3],
  ] as const) {
    change()
    await answer(text)
    expect(changes).toBe(count)
  }
})

it('never reads the clipboard twice at the same time, and tries again if the program that owns the text does not answer', async () => {
  watcher().start()
  await answer('before')
  change()
  change()
  change()
  expect(reads).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(2000)
  expect([reads.length, changes]).toEqual([3, 1])
  await answer('after')
  expect(changes).toBe(2)
})
