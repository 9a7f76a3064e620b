import { type RefObject, useEffect, useRef } from 'react'

/** How the parts of a picture move. Each key is the CSS class of a part. */
export type Motions = Readonly<
  Record<string, { readonly frames: Keyframe[]; readonly timing: KeyframeAnimationOptions }>
>

/**
 * Animates a picture while `playing` is true and the window is visible. Each frame redraws the whole window, so
 * `stepMs` can set a longer time between frames.
 */
export function useMotions<E extends Element>(
  motions: Motions,
  playing: boolean,
  stepMs?: number,
): RefObject<E | null> {
  const picture = useRef<E>(null)
  useEffect(() => {
    const animations = Object.entries(motions).flatMap(([part, { frames, timing }]) =>
      [...picture.current!.getElementsByClassName(part)].map(element =>
        element.animate(frames, { iterations: Number.POSITIVE_INFINITY, ...timing }),
      ),
    )
    let steps: ReturnType<typeof setInterval> | undefined
    function follow() {
      const moves = playing && document.visibilityState === 'visible'
      clearInterval(steps)
      if (moves && stepMs) steps = setInterval(step, stepMs, stepMs)
      for (const animation of animations) moves && !stepMs ? animation.play() : animation.pause()
    }
    function step(ms: number) {
      for (const animation of animations) {
        animation.currentTime = Number(animation.currentTime) + ms * animation.playbackRate
      }
    }
    follow()
    document.addEventListener('visibilitychange', follow)
    return () => {
      document.removeEventListener('visibilitychange', follow)
      clearInterval(steps)
      for (const animation of animations) animation.cancel()
    }
  }, [motions, playing, stepMs])
  return picture
}
