import { useState } from 'react'
import { safeDecodeURIComponent } from '#shared/url.ts'
import type { SiteDialog } from '#shell/page'

interface SiteQuestionProps {
  readonly url: string
  readonly dialog: SiteDialog
}

/** Says who asks: a site could otherwise speak as the client. */
export function SiteQuestion({ url, dialog }: SiteQuestionProps) {
  const { kind, text, preset, answer } = dialog
  const [typed, setTyped] = useState(preset)
  return (
    <div className="site-question-layer">
      <form
        className="site-question"
        role="alertdialog"
        onKeyDown={({ key, nativeEvent }) => {
          if (key === 'Escape' && !nativeEvent.isComposing) answer(false)
        }}
        onSubmit={event => {
          event.preventDefault()
          answer(true, typed)
        }}
      >
        <h1>{safeDecodeURIComponent(URL.parse(url)?.host || url)} 显示</h1>
        <p>{text}</p>
        {kind === 'prompt' && (
          <input
            // biome-ignore lint/a11y/noAutofocus: the site has asked for it, and waits.
            autoFocus
            value={typed}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setTyped(target.value)}
          />
        )}
        <div className="site-question-buttons">
          {kind !== 'alert' && (
            <button type="button" onClick={() => answer(false)}>
              取消
            </button>
          )}
          {/* biome-ignore lint/a11y/noAutofocus: Enter answers, as in any browser. */}
          <button type="submit" className="main" autoFocus={kind !== 'prompt'}>
            确定
          </button>
        </div>
      </form>
    </div>
  )
}
