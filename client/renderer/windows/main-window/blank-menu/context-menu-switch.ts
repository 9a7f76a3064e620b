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
    // One click can pass several nested boxes, and each may ask to skip the menu. The click reaches the list last. So
    // only the list's call allows the menu again.
    if (!isSkipNext) skipNext = false
    return
  }
  if (isSkipNext) {
    skipNext = true
    // Skip the menu only for this click. Outside of a list, nothing else would end the skipping.
    setTimeout(() => {
      skipNext = false
    })
  }
  if (open) appQuenta.exposure('function_shortcut_show', { c: 'function', d: 'menu', state: 'unselected' })
  dispatch.dropdownMenu.updateIsOpenMenu(open)
}

/** Call this for a right click that has another meaning, for example on a row or a toolbar. */
export function closeContextMenu(): void {
  changeIsOpenMenu({ open: false, isSkipNext: true })
}
