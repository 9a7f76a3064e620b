import { useEffect, useLayoutEffect } from 'react'
import { shell } from '#shell/page'

/**
 * Shows only the elements with the attribute `data-seen`, and hides the rest of the window. Open the window with
 * `shaped: true`, and call this hook in the component that draws the elements.
 */
export function useOutline(): void {
  useLayoutEffect(sendOutline)
  useEffect(() => {
    addEventListener('resize', sendOutline)
    const [first] = seenElements()
    // On some desktops the edge around the page stays visible, so give it the colour of the first element.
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
  shell.setOutline(boxes).catch(() => {}) // the window is closing
}

const seenElements = () => [...document.querySelectorAll('[data-seen]')]
