import type { Press } from '#shell/page'

export type TabCommand = 'reload' | 'close' | 'back' | 'forward'

/** What keys ask of the tab. Sites get its text, so it uses nothing from outside of itself. */
export function tabCommand({ key, ctrlKey, metaKey, altKey }: Press): TabCommand | undefined {
  const control = (ctrlKey || metaKey) && !altKey
  const commands: Record<string, TabCommand> = {
    f5: 'reload',
    'control r': 'reload',
    'control w': 'close',
    'alt arrowleft': 'back',
    'alt arrowright': 'forward',
  }
  return commands[(control ? 'control ' : altKey ? 'alt ' : '') + key.toLowerCase()]
}
