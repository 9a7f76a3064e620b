import retryPicture from './pictures/retry.svg'

interface LoginErrorMaskProps {
  readonly errorInfo: { readonly tips?: string } | undefined
  readonly onReload?: () => void
  readonly showIcon?: boolean
}

/** Covers a QR code or a sign-in page that can't be used. A click loads it again. */
export function LoginErrorMask({ errorInfo, onReload, showIcon = true }: LoginErrorMaskProps) {
  if (!errorInfo) return null
  return (
    <button type="button" className="login-error-mask" disabled={!onReload} onClick={onReload}>
      {showIcon && <img src={retryPicture} width={64} height={64} alt="" />}
      <span>{errorInfo.tips || '网络异常'}</span>
    </button>
  )
}
