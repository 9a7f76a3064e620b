import { clsx } from 'clsx'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { takePicturePlace } from './picture-places.ts'

/** Pictures that pass by in a quick scroll are never asked for. */
const LOAD_DELAY_MS = 100

const watched = new WeakMap<Element, (isInView: boolean) => void>()
const observer = new IntersectionObserver(entries => {
  for (const { target, isIntersecting } of entries) watched.get(target)?.(isIntersecting)
})

/** A picture that leaves the page is fetched to its end, unless it loses its address. */
const endFetch = (picture: HTMLImageElement) => () => {
  if (!picture.complete) picture.removeAttribute('src')
}

interface LazyPictureProps {
  readonly src: string
  /** Shown when the picture doesn't come. */
  readonly fallback: string
  readonly className?: string
  readonly style?: CSSProperties
  readonly onFail?: () => void
}

/** Loads its picture while it is in view, and drops it when it leaves. */
export function LazyPicture({ src, fallback, className, style, onFail }: LazyPictureProps) {
  const box = useRef<HTMLDivElement>(null)
  const [isWanted, setIsWanted] = useState(false)
  const [state, setState] = useState<{ src: string; is: 'loaded' | 'failed' }>()
  /** Lets another picture be fetched in its place. */
  const leave = useRef((_isDone?: boolean) => {})
  const isLazy = src !== fallback
  const outcome = isLazy && state?.src === src ? state.is : undefined

  useEffect(() => {
    const element = box.current
    if (!isLazy || !element) return
    let timer: ReturnType<typeof setTimeout>
    let hasPlace = false
    watched.set(element, isInView => {
      clearTimeout(timer)
      if (isInView && hasPlace) {
        // At once: by the next frame it can be elsewhere.
        flushSync(() => setIsWanted(true))
        return
      }
      hasPlace = false
      leave.current()
      if (!isInView) {
        setIsWanted(false)
        setState(undefined)
        return
      }
      timer = setTimeout(() => {
        leave.current = takePicturePlace(() => {
          hasPlace = true
          // Another look: it may have been scrolled away while it waited.
          observer.unobserve(element)
          observer.observe(element)
        })
      }, LOAD_DELAY_MS)
    })
    observer.observe(element)
    return () => {
      clearTimeout(timer)
      leave.current()
      observer.unobserve(element)
      // What it has already noticed is still told.
      watched.delete(element)
    }
  }, [isLazy])

  const isPlain = !isLazy || outcome === 'failed'
  return (
    <div
      ref={box}
      className={clsx('lazy-picture', !isPlain && outcome, isPlain && 'plain', className)}
      style={style}
    >
      {isPlain ? (
        <img src={fallback} alt="" />
      ) : (
        isWanted && (
          <img
            key={src}
            ref={endFetch}
            src={src}
            alt=""
            decoding="async"
            onLoad={() => {
              leave.current(true)
              setState({ src, is: 'loaded' })
            }}
            onError={() => {
              leave.current(true)
              setState({ src, is: 'failed' })
              onFail?.()
            }}
          />
        )
      )}
    </div>
  )
}
