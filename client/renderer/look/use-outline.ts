import { useEffect, useLayoutEffect } from 'react'
import { shell } from '#shell/page'

/**
 * Shows only the elements with the attribute `data-seen`, with their round corners, and hides the rest of the window.
 * The window must have been opened with `shaped: true`. Call this hook in the component that draws the elements. If the
 * desktop can't hide parts of a window, the edge around the page gets the colour of the first element instead.
 */
export function useOutline(): void {
  useLayoutEffect(sendOutline)
  useEffect(() => {
    addEventListener('resize', sendOutline)
    const [first] = seenElements()
    const endColor = first && shell.colorEdge(getComputedStyle(first).backgroundColor)
    return () => {
      removeEventListener('resize', sendOutline)
      endColor?.()
    }
  }, [])
}

let sent = ''

function sendOutline(): void {
  const boxes = seenElements().map(element => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x, y, width, height, radius: Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) }
  })
  const text = JSON.stringify(boxes)
  if (text === sent) return
  sent = text
  shell.setOutline(boxes).catch(() => {}) // the window is just closing
}

const seenElements = () => [...document.querySelectorAll('[data-seen]')]
