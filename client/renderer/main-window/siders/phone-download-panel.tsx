import { useLayoutEffect, useRef } from 'react'
import { setUrlQuery } from '#shared/url.ts'
import { drawQrCode } from '../../controls/qr-code/draw-qr-code.ts'
import { PhoneScene } from '../../pictures/phone-scene.tsx'
import { useSelector } from '../../store/index.ts'
import './phone-download-panel.css'

const ENTRY = 'sidebar_qrcode'
const QR_SIZE = 128

interface PhoneDownloadPanelProps {
  readonly phoneShow: boolean
}

/** A code that brings the mobile app. */
export function PhoneDownloadPanel({ phoneShow }: PhoneDownloadPanelProps) {
  const landing = useSelector(state => state.sys.common_config.commonBuWangLandingUrl)
  return (
    <div className="phone-download-qr-box">
      <div className="qrcode-box">
        <div className="qrcode-title">扫码下载</div>
        <div className="qrcode-text">Vemlo网盘手机版</div>
        {landing && <QrCode address={setUrlQuery(landing, { entry: ENTRY })} />}
      </div>
      <div className="animation-box">
        <PhoneScene playing={phoneShow} />
      </div>
    </div>
  )
}

function QrCode({ address }: { address: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => drawQrCode(canvas.current!, address, QR_SIZE), [address])
  return <canvas ref={canvas} className="qrcode-ico" aria-label="二维码" />
}
