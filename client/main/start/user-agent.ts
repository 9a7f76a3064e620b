/** Services tell the client and its offer by the end; what stands before it is what the browser sends. */
export function getUA(browser: string, channel: string): string {
  return `${browser} Channel/${channel.replace('@', '_')}`
}
