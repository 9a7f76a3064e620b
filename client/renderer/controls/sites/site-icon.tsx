import { useState } from 'react'
import { isWebPage } from '#shared/explorer.ts'
import { shell } from '#shell/page'
import sitePicture from './site.svg'

/** Any site names its own icon, so it comes without the user's cookies, and from nowhere near this computer. */
export function SiteIcon({ url }: { readonly url: string }) {
  const [failed, setFailed] = useState('')
  const isShown = isWebPage(url) && failed !== url
  return (
    <img
      className="site-icon"
      src={isShown ? shell.pictureUrl(url, { publicOnly: true }) : sitePicture}
      width={16}
      height={16}
      loading="lazy"
      alt=""
      onError={() => setFailed(url)}
    />
  )
}
