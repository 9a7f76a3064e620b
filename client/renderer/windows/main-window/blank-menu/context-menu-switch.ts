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
    // A right click first reaches the boxes inside a list, and several of them may ask to skip the menu. The list
    // itself gets the click last, so only its call ends the skipping. Then the next click can open the menu.
    if (!isSkipNext) skipNext = false
    return
  }
  if (isSkipNext) {
    skipNext = true
    // A right click outside of all lists reaches no list that could end the skipping. So always end it after this
    // click.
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
