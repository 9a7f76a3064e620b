import { observeRequests } from '#shared/request/index.ts'
import { filterApiLog, tracker } from '#shared/tracking/index.ts'

/** Thousands of small files make thousands of requests that all went well. */
const SUCCESS_EVERY_MS = 1000

/** The operator hears of every request that failed, and now and then of one that didn't. */
export function reportRequests(): void {
  let lastAt = -Infinity
  observeRequests(attempt => {
    const { data, status } = attempt.reply ?? {}
    const isFine = status === 200 && (data?.status ?? 200) === 200
    const now = performance.now()
    if (isFine && now - lastAt < SUCCESS_EVERY_MS) return
    if (isFine) lastAt = now
    const record = filterApiLog(attempt)
    if (record) tracker.log(record)
  })
}
