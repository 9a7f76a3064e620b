/** More at once would only keep each of them, and everything else, waiting. */
const PLACES = 9

const waiting = new Set<() => void>()
let taken = 0

/** Calls back when a picture may be fetched, which can be at once. Returns what ends that, or the waiting. */
export function takePicturePlace(start: () => void): () => void {
  let isTaken = false
  const begin = () => {
    waiting.delete(begin)
    isTaken = true
    taken++
    start()
  }
  if (taken < PLACES) begin()
  else waiting.add(begin)
  return () => {
    waiting.delete(begin)
    if (!isTaken) return
    isTaken = false
    taken--
    const [next] = waiting
    next?.()
  }
}
