import { useEffect, useLayoutEffect, useRef } from 'react'
import { copyToClipboard } from '#shared/copy-to-clipboard.ts'
import { buildShareText, buildShareUrl, type ShareRecord } from '#shared/formats/shares.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { parseUrlQuery, setUrlQuery } from '#shared/url.ts'
import { shell } from '#shell/page'
import { drawQrCode } from '../../../controls/qr-code/draw-qr-code.ts'
import { toast } from '../../../foundation/toast.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { BaseModal, CommonButton } from '../../../modals/frames.tsx'
import done from '../pictures/done.svg'
import { DialogCross, DialogHead } from './card-dialog.tsx'
import './card-dialog.css'
import './share-result-modal.css'

interface ShareResultProps extends DialogProps {
  readonly share: ShareRecord
  /** By which the user is known as the one who brought others here. */
  readonly chkey: string
}

const QR_SIZE = 115

async function copy(text: string): Promise<void> {
  if (await copyToClipboard(text, shell.clipboard)) toast.success('复制成功')
  else toast.error('复制失败，请手动复制')
}

/** The new link, to be copied or scanned. */
export function ShareResultModal({ visible, close, share, chkey }: ShareResultProps) {
  const { pwd_id: pwdid = '', passcode, share_url = '' } = share
  const url = buildShareUrl(pwdid, parseUrlQuery(share_url))

  useEffect(() => {
    if (visible) appQuenta.event('share_result_show', { chkey, pwdid })
  }, [visible, chkey, pwdid])

  return (
    <BaseModal
      visible={visible}
      className="share-result-modal card-dialog"
      width={335}
      footer={null}
      closeIcon={<DialogCross />}
      destroyOnHidden
      onCancel={close}
    >
      <div className="share-result-main">
        <DialogHead picture={done} text="链接已生成" />
        <div className="share-result-body">
          <div className="qrcode-area" style={{ marginTop: passcode ? -60 : -34 }}>
            <div className="qrcode-wrap">
              <QrCode url={url} />
            </div>
            <div className="hint-desc">使用微信扫码分享给好友</div>
          </div>
          <div className="result-info">
            <Field label="链接" value={chkey ? setUrlQuery(url, { chkey }) : url} />
            {passcode && <Field label="密码" value={passcode} />}
          </div>
        </div>
        <CommonButton
          type="primary"
          className="copy-share-link-btn"
          onClick={() => {
            appQuenta.click('share_copylink', { c: 'function', d: 'copy', chkey, pwdid })
            void copy(buildShareText(share))
          }}
        >
          一键复制
        </CommonButton>
      </div>
    </BaseModal>
  )
}

function QrCode({ url }: { readonly url: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => drawQrCode(canvas.current!, setUrlQuery(url, { entry: 'webother' }), QR_SIZE), [url])
  return <canvas ref={canvas} style={{ width: QR_SIZE, height: QR_SIZE }} aria-label="分享链接的二维码" />
}

/** A click copies it. */
function Field({ label, value }: { readonly label: string; readonly value: string }) {
  return (
    <label className="info-row">
      <span className="info-row-label">{label}</span>
      <input
        readOnly
        value={value}
        onClick={({ currentTarget }) => {
          currentTarget.select()
          void copy(value)
        }}
      />
    </label>
  )
}
