/** Local time minus the service's: a coupon ends by the clock of who sells it, however wrong the user's own is. */
let offset = 0

export function updateServiceTimestamp(timestamp: number): void {
  offset = Date.now() - timestamp
}

export function serviceNow(): number {
  return Date.now() - offset
}
