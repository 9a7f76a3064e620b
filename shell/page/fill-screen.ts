import { ask } from './bridge.ts'
import type { Off } from './types.ts'

const HINT = '按 Esc 键退出全屏'
const HINT_MS = 3000
const FILLING =
  'position: fixed; inset: 0; width: 100vw; height: 100vh; margin: 0; border: 0; padding: 0; overflow: hidden'
const HINT_LOOK = `position: fixed; inset: 32px 0 auto; margin: 0 auto; border: 0; border-radius: 8px; padding: 12px 20px;
  font: 14px / 20px "Noto Sans CJK SC", "Microsoft YaHei", sans-serif; color: #fff; background: #000c; pointer-events: none`

/**
 * Lays an element over its page and the window over the screen. It must be a popover before the site in it is allowed to
 * fill the screen: the browser's own way, which the user could not leave, then fails, and the site still believes in it.
 */
export function fillScreen(element: HTMLElement, askToLeave: () => unknown): Off {
  const look = element.style.cssText
  element.popover = 'manual'
  element.style.cssText += `; ${FILLING}`
  element.showPopover()
  // An element that becomes a popover is out of sight for a moment, and loses the keyboard by that.
  element.focus()
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') askToLeave()
  }
  addEventListener('keydown', onKey)
  const hint = document.createElement('div')
  hint.popover = 'manual'
  hint.textContent = HINT
  hint.style.cssText = HINT_LOOK
  document.body.append(hint)
  hint.showPopover()
  const timer = setTimeout(() => hint.remove(), HINT_MS)
  void ask('fullScreen', [true])
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    removeEventListener('keydown', onKey)
    clearTimeout(timer)
    hint.remove()
    element.popover = null
    element.style.cssText = look
    element.focus()
    void ask('fullScreen', [false])
  }
}
