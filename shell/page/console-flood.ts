/** How many lines come between two questions. */
const LINES_AT_ONCE = 1000
/** A long list that a site writes out is no flood. */
const LEAST_LINES = 20_000
const PATIENCE_MS = 1000
/** Lines of a site that writes less also queue up, but only because another site floods the browser. */
const LEAST_LINES_PER_MS = 2

/**
 * Returns a function to call for each line that a site writes into its console. It returns true if the site writes faster
 * than the browser can pass the lines on: they queue up, and no window of the client answers any more.
 *
 * `askBrowser` asks the browser anything; its answer waits in the same queue as the lines.
 */
export function watchForFlood(askBrowser: () => Promise<unknown>): () => boolean {
  let lines = 0
  let askedAt: number | null = null
  const answered = () => {
    askedAt = null
  }
  return () => {
    lines++
    if (askedAt !== null) {
      const waited = performance.now() - askedAt
      return lines > LEAST_LINES && waited > PATIENCE_MS && lines > LEAST_LINES_PER_MS * waited
    }
    if (lines >= LINES_AT_ONCE) {
      lines = 0
      askedAt = performance.now()
      askBrowser().then(answered, answered)
    }
    return false
  }
}
