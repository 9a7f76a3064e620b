import { Dropdown as KitDropdown, type DropdownProps as KitProps } from 'antd'
import { useState } from 'react'
import { useCloseWithWindow } from './use-close-with-window.ts'

interface DropdownProps extends Omit<KitProps, 'onOpenChange'> {
  readonly onOpenChange?: (open: boolean) => void
}

/** A menu that closes when the user goes to another window. Ant Design's own menu would stay open. */
export function Dropdown({ open, onOpenChange, ...rest }: DropdownProps) {
  const [ownOpen, setOwnOpen] = useState(false)
  const isOpen = open ?? ownOpen
  function change(next: boolean) {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  useCloseWithWindow(isOpen, () => change(false))
  return <KitDropdown {...rest} open={isOpen} onOpenChange={change} />
}
