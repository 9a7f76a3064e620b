import type { Bounds } from '#shell/host'

const GAP = 5
/** Shows the title of the window below. */
const STEP = 32

type Size = Pick<Bounds, 'width' | 'height'>
type Point = Pick<Bounds, 'x' | 'y'>

/** Right edges aligned, below the parent; above it when there is no room below. */
export function besideParent(parent: Bounds, { width, height }: Size, workArea: Bounds): Point {
  const rightmost = workArea.x + workArea.width - width
  const aligned = parent.x + parent.width - width
  const below = parent.y + parent.height + GAP
  const fits = below + height <= workArea.y + workArea.height
  return {
    x: aligned > rightmost ? rightmost : Math.max(aligned, workArea.x),
    y: fits ? below : parent.y - height - GAP,
  }
}

/** Counted from the right and the bottom edge of the work area; only the given sides are decided. */
export function fromCorner(
  { right, bottom }: { readonly right?: number; readonly bottom?: number },
  { width, height }: Size,
  workArea: Bounds,
): Partial<Point> {
  return {
    ...(right !== undefined && { x: workArea.x + workArea.width - width - right }),
    ...(bottom !== undefined && { y: workArea.y + workArea.height - height - bottom }),
  }
}

/** A step away from the first of these windows, and over none of them. Smaller where the screen has no room for that. */
export function stepAside(taken: readonly Point[], wanted: Size, workArea: Bounds): Bounds {
  const width = Math.min(wanted.width, workArea.width - STEP)
  const height = Math.min(wanted.height, workArea.height - STEP)
  const within = (at: number, start: number, room: number) => Math.max(start, Math.min(at, start + room))
  const places = [1, 2, 3, 4, 5, -1, -2, -3, -4, -5].map(steps => ({
    x: within(taken[0]!.x + steps * STEP, workArea.x, workArea.width - width),
    y: within(taken[0]!.y + steps * STEP, workArea.y, workArea.height - height),
  }))
  const isFree = ({ x, y }: Point) =>
    taken.every(one => Math.abs(one.x - x) >= STEP || Math.abs(one.y - y) >= STEP)
  return { ...(places.find(isFree) ?? places[0]!), width, height }
}
