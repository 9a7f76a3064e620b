import { Popover } from 'antd'
import { clsx } from 'clsx'
import { type ReactNode, useState } from 'react'
import './menus.css'
import { useCloseWithWindow } from './use-close-with-window.ts'

export interface PopoverItem {
  readonly text: string
  readonly disabled?: boolean
  readonly handleClick: () => void
}

interface OperationPopoverProps {
  readonly items: readonly PopoverItem[]
  readonly placement: 'leftBottom' | 'bottomLeft' | 'bottom'
  /** Across and down, in px. */
  readonly offset?: readonly [number, number]
  readonly onOpenChange?: (open: boolean) => void
  readonly children: ReactNode
}

/** A few more commands that open by resting on something. */
export function OperationPopover({
  items,
  placement,
  offset,
  onOpenChange,
  children,
}: OperationPopoverProps) {
  const [open, setOpen] = useState(false)
  useCloseWithWindow(open, () => setOpen(false))
  function change(next: boolean) {
    setOpen(next)
    onOpenChange?.(next)
  }
  return (
    <Popover
      placement={placement}
      align={offset && { offset: [...offset] }}
      open={open}
      onOpenChange={change}
      arrow={false}
      classNames={{ root: 'main-operation-popover', container: 'main-operation-popover-box' }}
      content={items.map(({ text, disabled = false, handleClick }) => (
        <button
          key={text}
          type="button"
          className={clsx('main-operation-popover-item', disabled && 'operation-item-disabled')}
          disabled={disabled}
          onClick={event => {
            event.stopPropagation()
            change(false)
            handleClick()
          }}
        >
          {text}
        </button>
      ))}
    >
      {children}
    </Popover>
  )
}
