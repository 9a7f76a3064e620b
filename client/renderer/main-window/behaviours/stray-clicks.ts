/** A slow hand takes so long for a double click. */
const DOUBLE_CLICK_MS = 400
const CONTROLS = 'label, button, a, li, input, [role], [data-row-key]'

/**
 * The second click of a double click is meant for what the first one hit. Where that has gone, it would press what lies
 * there by then: the same button of the next row, or whatever was behind a dialog.
 */
export function stopStrayClicks(): void {
  let pressed: { readonly control: Element | null; readonly at: number } | undefined
  let isStray = false
  addEventListener(
    'mousedown',
    ({ target, detail, timeStamp }) => {
      const control = (target as Element).closest(CONTROLS)
      isStray =
        detail > 1 &&
        pressed !== undefined &&
        pressed.control !== control &&
        timeStamp - pressed.at < DOUBLE_CLICK_MS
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
