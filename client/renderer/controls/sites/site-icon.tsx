import { useEffect, useRef, useState } from 'react'
import { isWebPage } from '#shared/explorer.ts'
import { shell } from '#shell/page'
import sitePicture from './site.svg'

/** Many sites have none where it is usually looked for, so each is looked for once. */
const icons = new Map<string, SoughtIcon>()
// Without a network all of them seem to be missing.
addEventListener('online', () => icons.clear())

/** Any site names its own icon, so it comes without the user's cookies, and from nowhere near this computer. */
class SoughtIcon {
  /** "" until it is there. */
  address = ''
  readonly sought: Promise<void>

  constructor(url: string) {
    // One that stands in no document fails without being reported.
    const picture = new Image()
    picture.src = shell.pictureUrl(url, { publicOnly: true })
    this.sought = picture.decode().then(
      () => {
        this.address = picture.src
      },
      () => {},
    )
  }
}

export function SiteIcon({ url }: { readonly url: string }) {
  const picture = useRef<HTMLImageElement>(null)
  const [, setLoaded] = useState('')
  useEffect(() => {
    if (!isWebPage(url)) return
    const observer = new IntersectionObserver(entries => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      const icon = icons.get(url) ?? new SoughtIcon(url)
      icons.set(url, icon)
      void icon.sought.then(() => setLoaded(icon.address))
    })
    observer.observe(picture.current!)
    return () => observer.disconnect()
  }, [url])
  const address = icons.get(url)?.address || sitePicture
  return <img ref={picture} className="site-icon" src={address} width={16} height={16} alt="" />
}
