/**
 * Local time minus the service's time, in ms. Coupons end by the service's clock, even if the user's own clock is
 * wrong. The clock in `#shared/request` isn't exact enough for that: it may be off by half a minute.
 */
let offset = 0

export function updateServiceTimestamp(timestamp: number): void {
  offset = Date.now() - timestamp
}

export function serviceNow(): number {
  return Date.now() - offset
}
