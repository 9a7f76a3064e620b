/** A slow hand takes so long for a double click. */
const DOUBLE_CLICK_MS = 400
/** Clicks further apart, in time or in pixels, are two single ones for the browser. */
const APART_MS = 500
const APART = 4
const CONTROLS = 'label, button, a, li, input, [role], [data-row-key]'

/**
 * The second click of a double click is meant for what the first one hit. Where that has gone, it would press what lies
 * there by then: the same button of the next row, or whatever was behind a dialog. The desktop's dialogs are pages of
 * their own, so the first click on one is not heard here.
 */
export function stopStrayClicks(): void {
  let pressed: { readonly control: Element | null; readonly at: number } | undefined
  let last = { x: 0, y: 0, at: 0 }
  let isStray = false
  addEventListener(
    'mousedown',
    ({ target, detail, timeStamp, clientX: x, clientY: y }) => {
      const control = (target as Element).closest(CONTROLS)
      const hasMoved =
        pressed !== undefined && pressed.control !== control && timeStamp - pressed.at < DOUBLE_CLICK_MS
      const beganElsewhere =
        timeStamp - last.at > APART_MS || Math.max(Math.abs(x - last.x), Math.abs(y - last.y)) > APART
      isStray = detail > 1 && (hasMoved || beganElsewhere)
      last = { x, y, at: timeStamp }
      if (!isStray) pressed = { control, at: timeStamp }
    },
    true,
  )
  addEventListener(
    'click',
    event => {
      // Those of the keyboard have no `detail`.
      if (!isStray || event.detail === 0) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
