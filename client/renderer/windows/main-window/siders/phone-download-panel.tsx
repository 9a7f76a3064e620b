import { setUrlQuery } from '#shared/url.ts'
import { QrCode } from '../../../controls/qr-code/qr-code.tsx'
import { PhoneScene } from '../../../pictures/phone-scene.tsx'
import { useSelector } from '../../../store/index.ts'
import './phone-download-panel.css'

const ENTRY = 'sidebar_qrcode'

interface PhoneDownloadPanelProps {
  readonly phoneShow: boolean
}

/** Shows a QR code for downloading the mobile app. */
export function PhoneDownloadPanel({ phoneShow }: PhoneDownloadPanelProps) {
  const landing = useSelector(state => state.sys.common_config.commonBuWangLandingUrl)
  return (
    <div className="phone-download-qr-box">
      <div className="qrcode-box">
        <div className="qrcode-title">扫码下载</div>
        <div className="qrcode-text">Vemlo网盘手机版</div>
        {landing && <QrCode content={setUrlQuery(landing, { entry: ENTRY })} width={128} />}
      </div>
      <div className="animation-box">
        <PhoneScene playing={phoneShow} />
      </div>
    </div>
  )
}
