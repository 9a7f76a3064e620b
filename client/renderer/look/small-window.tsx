import { clsx } from 'clsx'
import type { ReactNode, Ref } from 'react'
import { bridge } from '../foundation/bridge.ts'
import { useEscape } from './use-escape.ts'
import { useOutline } from './use-outline.ts'
import './small-window.css'

interface SmallWindowProps {
  readonly className?: string
  readonly title?: string
  /** What the close button and Escape do. By default, they close the window. */
  readonly onClose?: () => void
  readonly ref?: Ref<HTMLElement>
  readonly children: ReactNode
}

const closeWindow = () => void bridge.invoke('private:close')

/**
 * The frame of a small window, with a title and a close button. Open the window with `shaped: true`. Otherwise a white
 * edge would stay visible.
 */
export function SmallWindow({ className, title, onClose = closeWindow, ref, children }: SmallWindowProps) {
  useOutline()
  useEscape(onClose)
  return (
    <main data-seen className={clsx('small-window', className)} ref={ref}>
      <header>
        {title && <h1>{title}</h1>}
        <button type="button" title="关闭" onClick={onClose} />
      </header>
      {children}
    </main>
  )
}
