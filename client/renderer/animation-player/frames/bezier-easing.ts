export type Easing = (progress: number) => number

const linear: Easing = progress => progress
const PRECISION = 1e-6

const bezier = (a: number, b: number, t: number) => {
  const u = 1 - t
  return 3 * u * u * t * a + 3 * u * t * t * b + t * t * t
}
const slope = (a: number, b: number, t: number) => {
  const u = 1 - t
  return 3 * u * u * a + 6 * u * t * (b - a) + 3 * t * t * (1 - b)
}

/** Returns the easing for a Bézier curve from 0 to 1 with these two control points. */
export function BezierEasing(x1: number, y1: number, x2: number, y2: number): Easing {
  const handles = [x1, y1, x2, y2]
  if (!handles.every(Number.isFinite) || (x1 === y1 && x2 === y2)) return linear
  // Keep the control points between 0 and 1. Otherwise the curve would lead back in time.
  const [a, b] = [Math.min(Math.max(x1, 0), 1), Math.min(Math.max(x2, 0), 1)]
  return progress => {
    if (progress <= 0 || progress >= 1) return progress <= 0 ? 0 : 1
    let [low, high, t] = [0, 1, progress]
    for (let step = 0; step < 40; step++) {
      const error = bezier(a, b, t) - progress
      if (Math.abs(error) < PRECISION) break
      if (error > 0) high = t
      else low = t
      const next = t - error / slope(a, b, t)
      // Where the curve is steep, the next estimate of `t` may lie outside of the interval. Then take the middle of the
      // interval.
      t = next > low && next < high ? next : (low + high) / 2
    }
    return bezier(y1, y2, t)
  }
}
