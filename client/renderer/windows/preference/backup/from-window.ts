/** Names this window in its requests, so that it doesn't take the floating list's answers for its own. */
export const FROM_WINDOW = 'window-preference'
