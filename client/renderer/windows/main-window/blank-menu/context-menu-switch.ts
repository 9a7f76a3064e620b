import { appQuenta } from '#shared/tracking/index.ts'
import { dispatch } from '../../../store/index.ts'

export interface MenuSwitch {
  readonly open: boolean
  /**
   * True if a box inside a list has handled the click. The same click also reaches the list, which then must not open
   * its menu.
   */
  readonly isSkipNext?: boolean
}

let skipNext = false

/** Opens and closes the menu of a list's blank area. */
export function changeIsOpenMenu({ open, isSkipNext = false }: MenuSwitch): void {
  if (skipNext) {
    // A part of the list, such as a row, has already handled this click, so the list's menu stays closed. The list gets
    // the click last, and calls this function without `isSkipNext`.
    if (!isSkipNext) skipNext = false
    return
  }
  if (isSkipNext) {
    skipNext = true
    // After a click outside of all lists, no list resets `skipNext`. So reset `skipNext` here. Otherwise the next right
    // click on a list would open no menu.
    setTimeout(() => {
      skipNext = false
    })
  }
  if (open) appQuenta.exposure('function_shortcut_show', { c: 'function', d: 'menu', state: 'unselected' })
  dispatch.dropdownMenu.updateIsOpenMenu(open)
}

/**
 * Keeps the menu of the list closed during a right click. For example, rows call this, since they open a menu of their
 * own.
 */
export function closeContextMenu(): void {
  changeIsOpenMenu({ open: false, isSkipNext: true })
}
