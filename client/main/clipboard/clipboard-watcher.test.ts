import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ClipboardWatcher } from './clipboard-watcher.ts'

let told = 0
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
    () => told++,
  )
const answer = async (text: string) => {
  reads.at(-1)!.resolve(text)
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(() => {
  vi.useFakeTimers()
  told = 0
  reads = []
})
afterEach(() => void vi.useRealTimers())

it('tells the start, and each text that differs from the last', async () => {
  watcher().start()
  await answer('')
  expect(told).toBe(1)
  for (const [text, count] of [
    ['a', 2],
    ['a', 2],
    ['', 3],
  ] as const) {
    change()
    await answer(text)
    expect(told).toBe(count)
  }
})

it('reads once at a time, and gives a program up that never answers', async () => {
  watcher().start()
  await answer('before')
  change()
  change()
  change()
  expect(reads).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(2000)
  expect([reads.length, told]).toEqual([3, 1])
  await answer('after')
  expect(told).toBe(2)
})
