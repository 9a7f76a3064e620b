import { setTimeout as wait } from 'node:timers/promises'

/** The first start of a browser takes a second, and twenty where many others work. */
export const PATIENCE_MS = 60_000

/** Waits until `look` finds something: anything but null, undefined and false. */
export async function until<T>(
  what: string,
  look: () => T | Promise<T>,
  patience = PATIENCE_MS,
): Promise<NonNullable<T>> {
  const end = Date.now() + patience
  let last: unknown
  while (Date.now() < end) {
    try {
      const found = await look()
      if (found !== null && found !== undefined && found !== false) return found as NonNullable<T>
      last = found
    } catch (error) {
      last = error
    }
    await wait(25)
  }
  throw new Error(`Waited in vain for ${what}`, { cause: last })
}
