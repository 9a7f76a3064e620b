import { Button, Spin } from 'antd'
import { useNetworkReturn } from '../../../../controls/use-network-return.ts'
import noAnswer from '../../../../look/pictures/offline.svg'

/** Until the user tries again, or the network is back. */
export function PageFailed({ onRetry }: { readonly onRetry: () => void }) {
  useNetworkReturn(onRetry)
  return (
    <div className="my-shares-state" role="alert">
      <img src={noAnswer} alt="" />
      加载失败，请检查网络后重试
      <Button onClick={onRetry}>重试</Button>
    </div>
  )
}

/** Lies over what is there, and takes its clicks. */
export function PageLoading() {
  return (
    <div className="my-shares-state my-shares-loading">
      <Spin />
    </div>
  )
}
