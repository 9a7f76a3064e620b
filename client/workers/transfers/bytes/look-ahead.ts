/**
 * Processes up to `limit` items at once, and already prepares the next ones. So `worker` prepares its item, waits for
 * `gate`, then does the work.
 */
export async function runWithLookAhead<T>(
  items: readonly T[],
  limit: number,
  worker: (item: T, gate: Promise<void>) => Promise<void>,
): Promise<void> {
  const prepared = new Map<number, { open: () => void; done: Promise<void> }>()
  const prepare = (index: number) => {
    const gate = Promise.withResolvers<void>()
    const done = worker(items[index]!, gate.promise)
    // The work may fail before anything waits for its result. Such a failure must not end the process.
    done.catch(() => {})
    const work = { open: gate.resolve, done }
    prepared.set(index, work)
    return work
  }
  let next = 0
  let failed = false
  const lane = async () => {
    while (next < items.length && !failed) {
      const index = next++
      const { open, done } = prepared.get(index) ?? prepare(index)
      prepared.delete(index)
      open()
      if (index + limit < items.length && !prepared.has(index + limit)) prepare(index + limit)
      try {
        await done
      } catch (error) {
        failed = true
        throw error
      }
    }
  }
  await Promise.all(Array.from({ length: limit }, lane))
}
