import { useEffect } from 'react'
import { useNavigate, useRouteError } from 'react-router'
import { CustomMonitor } from '#shared/enumeration.ts'
import { getUnknownErrStr } from '#shared/errors/error-text.ts'
import { rendererTracker } from '#shared/tracking/index.ts'

/** Stands in for the whole frame when an address leads nowhere, or a screen breaks. */
export function RouteErrorPage() {
  const error = useRouteError() as { status?: number; statusText?: string; message?: string } | undefined
  const navigate = useNavigate()
  useEffect(() => {
    const text = getUnknownErrStr(error)
    console.error('[RouteErrorPage]', error)
    rendererTracker.Monitor(CustomMonitor.routeCaptureError).fail({
      msg: '路由捕获异常了',
      c1: error?.statusText ?? '',
      c2: error?.message ?? '',
      c3: text,
      bl1: text,
    })
    if (error?.status === 404) void navigate('/list/all', { replace: true })
  }, [error, navigate])
  return null
}
