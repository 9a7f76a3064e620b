import { clsx } from 'clsx'
import { type ReactNode, useSyncExternalStore } from 'react'
import { shell } from '#shell/page'
import { useOutline } from './use-outline.ts'
import './window-frame.css'

interface WindowFrameProps {
  readonly className: string
  readonly isBusy?: boolean
  readonly children: ReactNode
}

/**
 * The frame of a window that the user can resize. Open such a window as `shaped`. Otherwise the browser's white edge
 * would stay around it.
 */
export function WindowFrame({ className, isBusy, children }: WindowFrameProps) {
  const isMaximized = useSyncExternalStore(shell.windowState.onChange, () => shell.windowState.maximized)
  useOutline()
  return (
    <div data-seen className={clsx('window-frame', className, isMaximized && 'maximized')} aria-busy={isBusy}>
      {children}
    </div>
  )
}
