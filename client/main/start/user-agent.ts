/**
 * Services recognise the client and its distribution channel by the end of the user agent. The part before it comes
 * from the browser.
 */
export function getUA(browser: string, channel: string): string {
  return `${browser} Channel/${channel.replace('@', '_')}`
}
