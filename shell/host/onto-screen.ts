import type { Bounds, Screen } from './types.ts'
import { EDGE, grown } from './window-shape.ts'

export function nearestScreen(screens: readonly Screen[], { x, y }: { x: number; y: number }): Screen {
  const distance = ({ bounds }: Screen) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width - 1)),
      Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height - 1)),
    )
  return screens.reduce((nearest, screen) => (distance(screen) < distance(nearest) ? screen : nearest))
}

/**
 * Returns the place of a window, or the nearest place on a screen if the user would see nothing of the window. This
 * happens when a screen is unplugged while a window that was there is hidden.
 */
export function ontoScreen(screens: readonly Screen[], place: Bounds): Bounds {
  const page = grown(place, -EDGE)
  const isSeenOn = ({ bounds }: Screen) =>
    page.x < bounds.x + bounds.width &&
    page.y < bounds.y + bounds.height &&
    bounds.x < page.x + page.width &&
    bounds.y < page.y + page.height
  if (screens.length === 0 || screens.some(isSeenOn)) return place
  const { workArea } = nearestScreen(screens, place)
  const within = (at: number, start: number, room: number) => Math.max(start, Math.min(at, start + room))
  const x = within(place.x, workArea.x, workArea.width - place.width)
  const y = within(place.y, workArea.y, workArea.height - place.height)
  return { ...place, x, y }
}
