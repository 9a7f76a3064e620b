import { appQuenta } from '#shared/tracking/index.ts'
import { dispatch } from '../../../store/index.ts'

export interface MenuSwitch {
  readonly open: boolean
  /** The same click also reaches the list around, whose wish to open its menu is then void. */
  readonly isSkipNext?: boolean
}

let skipNext = false

/** Opens and closes the menu of a list's blank area. */
export function changeIsOpenMenu({ open, isSkipNext = false }: MenuSwitch): void {
  if (skipNext) {
    // Areas that lie in one another say the same of one click.
    if (!isSkipNext) skipNext = false
    return
  }
  if (isSkipNext) {
    skipNext = true
    // Only this click: where no list lies around, nobody asks, and the next click is another matter.
    setTimeout(() => {
      skipNext = false
    })
  }
  if (open) appQuenta.exposure('function_shortcut_show', { c: 'function', d: 'menu', state: 'unselected' })
  dispatch.dropdownMenu.updateIsOpenMenu(open)
}

/** For right clicks that mean something else: a row, a toolbar. */
export function closeContextMenu(): void {
  changeIsOpenMenu({ open: false, isSkipNext: true })
}
