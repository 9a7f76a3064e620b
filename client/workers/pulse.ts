import { workerData } from 'node:worker_threads'

const BEAT_MS = 5000
/** Counted, since all threads may have stood still, or the whole computer. */
const MOST_MISSED = 3

/** [how often it has beaten, for whom it did last]; a thread finds its own in `workerData.pulse`. */
export type Pulse = Int32Array

export const newPulse = (): Pulse => new Int32Array(new SharedArrayBuffer(8))

const own: Pulse | undefined = workerData?.pulse
if (own) setInterval(beat, BEAT_MS).unref()

/** This thread is about to ask a disk. */
export function beat(owner = 0): void {
  if (!own) return
  own[1] = owner
  own[0]!++
}

/**
 * A disk may keep whoever asks it waiting for hours, and his whole thread with him: a network share does when its server
 * hangs. Tells when a thread has stood still for a while, and when it goes on.
 */
export function followPulse(pulse: Pulse, tell: (isSilent: boolean) => void): () => void {
  let last = 0
  let missed = 0
  const timer = setInterval(() => {
    const now = Atomics.load(pulse, 0)
    const before = missed
    // One that starts on a busy machine has not begun yet.
    missed = now === last && now > 0 ? missed + 1 : 0
    last = now
    if (missed === MOST_MISSED) tell(true)
    else if (missed === 0 && before >= MOST_MISSED) tell(false)
  }, BEAT_MS).unref()
  return () => clearInterval(timer)
}
