export type Easing = (progress: number) => number

/** Easing functions. They set how fast a movement is at its beginning and at its end. */
export const Tween = {
  Ease: {
    Linear: progress => progress,
    In: progress => progress ** 3,
    Out: progress => 1 - (1 - progress) ** 3,
    InOut: progress => (progress < 0.5 ? 4 * progress ** 3 : 1 - 4 * (1 - progress) ** 3),
  } satisfies Record<string, Easing>,
}
