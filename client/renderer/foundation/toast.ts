/** For the few that carry a sign or colours of their own. */
interface ToastLook {
  /** The address of a picture, in place of the tick. */
  readonly picture?: string
  readonly className?: string
}

/** The short message over the page. */
interface Toast {
  success(text: string, look?: ToastLook): void
  /** Good or bad is for the user to say. */
  info(text: string): void
  /** Nothing went wrong, but it doesn't go that way now. */
  warning(text: string): void
  error(text: string): void
  /** Stays until the function that it returns is called. */
  loading(text: string): () => void
}

type ToastKit = Pick<Toast, 'success' | 'error'> & Partial<Toast>

let shown: ToastKit = {
  success: text => console.log(text),
  error: text => console.error(text),
}

export const toast: Toast = {
  success: (text, look) => shown.success(text, look),
  info: text => (shown.info ?? shown.success)(text),
  warning: text => (shown.warning ?? shown.error)(text),
  error: text => shown.error(text),
  loading: text => shown.loading?.(text) ?? (() => {}),
}

/**
 * Called by what shows the messages of a page; until then the texts go to the console. The function that it returns gives
 * them back to whoever had them before.
 */
export function bindToast(kit: ToastKit): () => void {
  const before = shown
  shown = kit
  return () => {
    if (shown === kit) shown = before
  }
}
