import { type RefObject, useLayoutEffect } from 'react'
import { shell } from '#shell/page'

/**
 * Of a window that was opened as `shaped`, only these elements are seen, with their round corners; elsewhere the edge
 * around the page takes the colour of the first one.
 */
export function useOutline(...elements: readonly RefObject<HTMLElement | null>[]): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the elements of a window stay.
  useLayoutEffect(() => {
    const shown = () => elements.flatMap(({ current }) => current ?? [])
    const measure = () => {
      const boxes = shown().map(element => {
        const { x, y, width, height } = element.getBoundingClientRect()
        return {
          x,
          y,
          width,
          height,
          radius: Number.parseFloat(getComputedStyle(element).borderTopLeftRadius),
        }
      })
      shell.setOutline(boxes).catch(() => {}) // the window is just closing
    }
    const observer = new ResizeObserver(measure)
    for (const element of shown()) observer.observe(element)
    const [first] = shown()
    const endColor = first && shell.colorEdge(getComputedStyle(first).backgroundColor)
    return () => {
      observer.disconnect()
      endColor?.()
    }
  }, [])
}
