import { type RefObject, useEffect, useRef } from 'react'

/** Each part of a picture by its class, and how it moves. */
export type Motions = Readonly<
  Record<string, { readonly frames: Keyframe[]; readonly timing: KeyframeAnimationOptions }>
>

/** Moves a picture of ours while `playing`, and never while nobody can see the window. */
export function useMotions<E extends Element>(motions: Motions, playing: boolean): RefObject<E | null> {
  const picture = useRef<E>(null)
  useEffect(() => {
    const animations = Object.entries(motions).flatMap(([part, { frames, timing }]) =>
      [...picture.current!.getElementsByClassName(part)].map(element =>
        element.animate(frames, { iterations: Number.POSITIVE_INFINITY, ...timing }),
      ),
    )
    function follow() {
      const moves = playing && document.visibilityState === 'visible'
      for (const animation of animations) moves ? animation.play() : animation.pause()
    }
    follow()
    document.addEventListener('visibilitychange', follow)
    return () => {
      document.removeEventListener('visibilitychange', follow)
      for (const animation of animations) animation.cancel()
    }
  }, [motions, playing])
  return picture
}
