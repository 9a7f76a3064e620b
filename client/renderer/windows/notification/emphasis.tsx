import { Fragment, type ReactNode } from 'react'

/** Names of local files may stand in it, so nothing but the emphasis is markup. */
export function withEmphasis(text = ''): ReactNode {
  return text.split(/<em>(.*?)<\/em>/s).map((part, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: parts have nothing else, and never move.
    index % 2 ? <em key={index}>{part}</em> : <Fragment key={index}>{part}</Fragment>,
  )
}
