import { ask } from './bridge.ts'
import type { Off } from './types.ts'

const HINT = '按 Esc 键退出全屏'
const HINT_MS = 3000
const FILLING =
  'position: fixed; inset: 0; width: 100vw; height: 100vh; margin: 0; border: 0; padding: 0; overflow: hidden'
const HINT_LOOK = `position: fixed; inset: 32px 0 auto; margin: 0 auto; border: 0; border-radius: 8px; padding: 12px 20px;
  font: 14px / 20px "Noto Sans CJK SC", "Microsoft YaHei", sans-serif; color: #fff; background: #000c; pointer-events: none`

/** The text that the site's script sends when the site no longer fills the screen. */
export const LEFT_FULL_SCREEN = 'left full screen'
/**
 * Runs in the site. Reports when the site no longer fills the screen. Makes keys such as Escape work as usual in full
 * screen.
 */
export const FOLLOW_FULL_SCREEN = `
  document.addEventListener('fullscreenchange', () => {
    if (self === top && !document.fullscreenElement) send('${LEFT_FULL_SCREEN}')
  })
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && document.fullscreenElement) document.exitFullscreen()
  }, true)
  // If a button of the browser's own player has the focus, it takes all keys. So give the focus back to the player
  // itself.
  for (const name of ['fullscreenchange', 'play', 'pause', 'volumechange', 'seeked']) {
    document.addEventListener(name, () => {
      const { activeElement, fullscreenElement } = document
      if (!fullscreenElement || !(activeElement instanceof HTMLMediaElement)) return
      activeElement.focus({ preventScroll: true })
      // If the browser shows a bare video file instead of a web page, the video player can't get the keyboard focus. A
      // button inside the player then keeps the focus and receives all keys, so the focus is removed from this button.
      if (!activeElement.matches(':focus')) activeElement.blur()
    }, true)
  }`

/**
 * Makes an element a popover that fills the screen. This prevents the browser's own full-screen mode, which the user
 * could not leave. Call this before the site gets the permission for full screen.
 */
export function fillScreen(element: HTMLElement, askToLeave: () => unknown): Off {
  const look = element.style.cssText
  element.popover = 'manual'
  element.style.cssText += `; ${FILLING}`
  element.showPopover()
  // An element that becomes a popover is hidden for a moment and loses the focus, so it gets the focus back.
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
