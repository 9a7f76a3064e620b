/** Through which offer this copy of the client was installed. A release for a partner changes this line. */
const BUILD_CHANNEL = 'vemlopan@other_ch'
export const PARTNER_CHANNEL = 'vemlopan@brimo'
export const APP_CHANNEL_KEY = 'global:appch'

/** The stored channel is the one of the first installation; `toStore` is set when there is none yet. */
export function resolveAppChannel(
  stored: unknown,
  build = BUILD_CHANNEL,
): { channel: string; toStore?: string } {
  if (typeof stored !== 'string' || !stored) {
    const channel = build || 'default'
    return { channel, toStore: channel }
  }
  return { channel: build && build !== 'default' ? build : stored }
}
