export const isNumber = (value: unknown): value is number => typeof value === 'number'
export const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean'

/** Never negative. */
export const euclideanModulo = (x: number, m: number) => ((x % m) + m) % m

/** What runs over an end comes back by as much. */
export function codomainBounce(x: number, low: number, high: number): number {
  const length = high - low
  if (length <= 0) return low
  const way = euclideanModulo(x - low, 2 * length)
  return low + (way > length ? 2 * length - way : way)
}
