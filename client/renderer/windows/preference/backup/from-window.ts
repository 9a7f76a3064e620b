/** The name of this window in requests. By this name it recognises the answers to its own requests. */
export const FROM_WINDOW = 'window-preference'
