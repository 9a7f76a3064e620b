/**
 * Local time minus the service's, to the second: a coupon ends by the clock of who sells it, however wrong the user's own
 * is. The clock that goes with all requests overlooks half a minute.
 */
let offset = 0

export function updateServiceTimestamp(timestamp: number): void {
  offset = Date.now() - timestamp
}

export function serviceNow(): number {
  return Date.now() - offset
}
