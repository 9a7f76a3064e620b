/** Resolves after `ms` milliseconds. */
export function sleep(ms = 0): Promise<''> {
  return new Promise(resolve => setTimeout(resolve, ms, ''))
}
