import { useEffect, useEffectEvent, useRef } from 'react'

/**
 * Without this attribute, the browser doesn't show a page of another site inside this page. React's types don't know
 * the attribute yet.
 */
const FOREIGN = { credentialless: true }

interface ServicePageProps {
  readonly title: string
  readonly src: string
  readonly className?: string
  readonly width?: number
  readonly height?: number
  readonly onLoad?: () => void
  /** Receives the messages that the shown page sends. Messages from other pages are ignored. */
  readonly onMessage: (data: unknown) => void
}

/** A page of the service inside a dialog. The page can only send messages to the client. */
export function ServicePage({ onMessage, ...frame }: ServicePageProps) {
  const element = useRef<HTMLIFrameElement>(null)
  const hear = useEffectEvent(({ source, origin, data }: MessageEvent) => {
    if (source && source === element.current?.contentWindow && origin === new URL(frame.src).origin)
      onMessage(data)
  })
  useEffect(() => {
    addEventListener('message', hear)
    return () => removeEventListener('message', hear)
  }, [])
  return (
    <iframe {...FOREIGN} {...frame} ref={element} sandbox="allow-scripts allow-forms allow-same-origin" />
  )
}
