import { useEffect, useLayoutEffect } from 'react'
import { shell } from '#shell/page'

/**
 * Of a window that was opened as `shaped`, only elements with the attribute `data-seen` are seen, with their round
 * corners. The component that draws them calls this; elsewhere the edge around the page takes the colour of the first.
 */
export function useOutline(): void {
  useLayoutEffect(tellOutline)
  useEffect(() => {
    addEventListener('resize', tellOutline)
    const [first] = seenElements()
    const endColor = first && shell.colorEdge(getComputedStyle(first).backgroundColor)
    return () => {
      removeEventListener('resize', tellOutline)
      endColor?.()
    }
  }, [])
}

let told = ''

function tellOutline(): void {
  const boxes = seenElements().map(element => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x, y, width, height, radius: Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) }
  })
  const text = JSON.stringify(boxes)
  if (text === told) return
  told = text
  shell.setOutline(boxes).catch(() => {}) // the window is just closing
}

const seenElements = () => [...document.querySelectorAll('[data-seen]')]
