import { setTimeout as wait } from 'node:timers/promises'

/**
 * How long a test waits for something before it fails. On a busy machine, the first start of a browser alone can take
 * twenty seconds, so the limit is far above that.
 */
export const PATIENCE_MS = 60_000
/**
 * If one call of `look` takes longer than this, the machine was stuck. The rest of the time then doesn't count as
 * waiting.
 */
const LONGEST_LOOK_MS = 5000

/** Waits until `look` finds something: anything but null, undefined and false. */
export async function until<T>(
  what: string,
  look: () => T | Promise<T>,
  patience = PATIENCE_MS,
): Promise<NonNullable<T>> {
  let left = patience
  let last: unknown
  while (left > 0) {
    const before = Date.now()
    try {
      const found = await look()
      if (found !== null && found !== undefined && found !== false) return found as NonNullable<T>
      last = found
    } catch (error) {
      last = error
    }
    await wait(25)
    left -= Math.min(Date.now() - before, LONGEST_LOOK_MS)
  }
  throw new Error(`Timed out waiting for ${what}`, { cause: last })
}
