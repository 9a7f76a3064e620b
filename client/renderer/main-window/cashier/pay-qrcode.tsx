import { useLayoutEffect, useRef } from 'react'
import { drawQrCode } from '../../controls/qr-code/draw-qr-code.ts'

interface PayQrcodeProps {
  readonly url: string
  /** In px. */
  readonly width?: number
  /** The sign of the app that reads it. */
  readonly iconUrl?: string
}

export function PayQrcode({ url, width = 140, iconUrl }: PayQrcodeProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(
    () => drawQrCode(canvas.current!, url, width, { covered: iconUrl !== undefined }),
    [url, width, iconUrl],
  )
  return (
    <div className="pay-qrcode" style={{ width, height: width }}>
      <canvas ref={canvas} style={{ width, height: width }} aria-label="二维码" />
      {iconUrl && <img className="pay-sign" src={iconUrl} alt="" />}
    </div>
  )
}
