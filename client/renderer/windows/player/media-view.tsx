import { useEffect, useRef } from 'react'
import { shell } from '#shell/page'

/** A failure as the browser numbers it, where it happened, and what the host says of the file. */
export interface MediaFailure {
  readonly code: number
  /** Seconds into the film. */
  readonly at: number
  readonly status: number
}

interface MediaViewProps {
  readonly address: string
  readonly onPlaying: () => void
  readonly onFailure: (failure: MediaFailure) => void
  /** By the film's own menu. */
  readonly onDownload: () => void
}

// Only where a file itself is the document, the browser begins to play without a click.
const SCRIPT = `
const media = document.querySelector('video')
const isAudio = new URLSearchParams(location.search).has('audio')
document.documentElement.style.background = isAudio ? '#fff' : '#000'
const fail = async () => {
  // What came instead of a film is told by the window around it.
  document.body.hidden = !media?.readyState
  // By so many bytes the host knows a playlist.
  const answer = await fetch(location.href, { headers: { range: 'bytes=0-6' } }).catch(() => undefined)
  tell({ code: media?.error?.code ?? (media ? 4 : 2), at: media?.currentTime ?? 0, status: answer?.status ?? 0 })
}
if (!media || media.error || media.networkState === media.NETWORK_NO_SOURCE) fail()
else {
  // A file that can't be read at all fails as a source, not as a film.
  media.addEventListener('error', fail, true)
  const begin = () => {
    if (isAudio || media.videoWidth > 0) return tell('playing')
    // Where the browser doesn't know the format of the pictures, it plays the sound alone.
    media.pause()
    fail()
  }
  media.addEventListener('playing', begin)
  if (!media.paused && media.readyState > 2) begin()
  const from = Number(new URLSearchParams(location.search).get('from'))
  if (from) media.currentTime = from
  Object.assign(media.style, { position: 'fixed', inset: 0, width: '100%', height: '100%', maxHeight: 'none' })
  if (isAudio) document.body.style.background = '#fff'
}
`

/** The browser's player. Only a foreign site may load what comes in pieces, so it stands in a web view. */
export function MediaView({ address, onPlaying, onFailure, onDownload }: MediaViewProps) {
  const place = useRef<HTMLDivElement>(null)
  const listeners = useRef({ onPlaying, onFailure, onDownload })
  listeners.current = { onPlaying, onFailure, onDownload }
  useEffect(() => {
    let hasPlayed = false
    const view = shell.createWebView({
      partition: 'player',
      scripts: [{ name: 'player', urlPatterns: ['http://127.0.0.1/*'], code: SCRIPT, runAt: 'document-end' }],
    })
    view.on('message', ({ data }) => {
      if (data === 'playing') {
        hasPlayed = true
        // Space and arrows are for the film.
        view.element.focus()
        listeners.current.onPlaying()
      } else listeners.current.onFailure(data)
    })
    view.on('download', () => {
      if (hasPlayed) listeners.current.onDownload()
      // A format that it doesn't know, it would save.
      else listeners.current.onFailure({ code: 4, at: 0, status: 200 })
    })
    view.element.className = 'player-media'
    place.current!.append(view.element)
    view.load(address).catch(error => console.error('[player]', error))
    return () => view.close()
  }, [address])
  return <div ref={place} className="player-stage" />
}
