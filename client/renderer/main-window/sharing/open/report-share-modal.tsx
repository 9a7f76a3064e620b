import { useEffect, useEffectEvent, useRef } from 'react'
import { envConfig } from '#shared/env-config.ts'
import { setUrlQuery } from '#shared/url.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { CommonModal } from '../../../modals/frames.tsx'
import { useSelector } from '../../../store/index.ts'
import './report-share-modal.css'

/** Without it the browser shows no foreign page inside ours. The types don't know it yet. */
const FOREIGN = { credentialless: true }
/** The page thanks the user meanwhile. */
const THANKS_MS = 2000

/** The service's own form for complaints. Its page gets no right but to end the dialog. */
export function ReportShareModal({ visible, close, pwdid }: DialogProps & { readonly pwdid: string }) {
  const uid = useSelector(({ user }) => user.uid)
  const { reportShareUrl = '' } = envConfig
  const frame = useRef<HTMLIFrameElement>(null)

  const onMessage = useEffectEvent(({ source, origin, data }: MessageEvent) => {
    if (!source || source !== frame.current?.contentWindow || origin !== new URL(reportShareUrl).origin)
      return
    const { closeModal, action } = readMessage(data)
    if (closeModal) setTimeout(close, action === 'submit' ? THANKS_MS : 0)
  })
  useEffect(() => {
    addEventListener('message', onMessage)
    return () => removeEventListener('message', onMessage)
  }, [])

  return (
    <CommonModal
      visible={visible}
      close={close}
      title="举报"
      width={720}
      className="report-modal"
      footer={null}
      destroyOnHidden
    >
      <iframe
        {...FOREIGN}
        ref={frame}
        title="举报"
        className="report-content"
        src={setUrlQuery(reportShareUrl, { uid, pwdid })}
        sandbox="allow-scripts allow-forms allow-same-origin"
      />
    </CommonModal>
  )
}

function readMessage(message: unknown): { closeModal?: unknown; action?: unknown } {
  try {
    return JSON.parse(String(message)) ?? {}
  } catch (error) {
    console.error('[report] unreadable message', error)
    return {}
  }
}
