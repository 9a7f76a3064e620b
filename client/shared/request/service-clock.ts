/** Answers take a while, and tell whole seconds. */
const SMALLEST_GAP_MS = 30_000

let gap = 0

/** Takes the header "date" that comes with each answer. */
export function noteServiceTime(date: string | undefined): void {
  const found = Date.parse(date ?? '') - Date.now()
  if (!Number.isNaN(found)) gap = Math.abs(found) < SMALLEST_GAP_MS ? 0 : found
}

/** What the service means when it says until when something holds. This computer's clock may be days away from it. */
export function serviceNow(): number {
  return Date.now() + gap
}
