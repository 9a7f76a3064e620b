/**
 * Each time a site has written this many lines into its console, the client checks whether the browser still answers.
 */
const LINES_AT_ONCE = 1000
/** Fewer lines than this are no flood: a site may write out a long list. */
const LEAST_LINES = 20_000
const PATIENCE_MS = 1000
/**
 * If a site writes fewer lines than this, it isn't the flooding site. Its lines may still have to wait, because another
 * site floods the browser.
 */
const LEAST_LINES_PER_MS = 2

/**
 * Detects a site that writes so many lines into its console that all windows of the client would hang. Call the
 * returned function for each line. It returns true when the site must be stopped.
 *
 * `askBrowser` sends the browser any small request. The browser first passes on all waiting lines, and then answers. So
 * a late answer means that too many lines were waiting.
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
