/** Of the floating list's requests this window shows nothing. */
export const FROM_WINDOW = 'window-preference'
