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
 * Returns a function to call for each line that a site writes into its console. The function returns true if the site
 * writes faster than the browser can pass the lines on, since all windows of the client would then hang. To measure
 * this, `askBrowser` sends the browser a question. The answer comes after all lines that are still waiting, so a late
 * answer means that there are too many.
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
