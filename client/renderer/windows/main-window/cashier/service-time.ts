/**
 * Local time minus the service's time, in ms. The clock in `#shared/request` may be off by half a minute. The countdown
 * of a coupon needs a more exact time.
 */
let offset = 0

export function updateServiceTimestamp(timestamp: number): void {
  offset = Date.now() - timestamp
}

export function serviceNow(): number {
  return Date.now() - offset
}
