import type { Press } from '#shell/page'

export type TabCommand = 'reload' | 'close' | 'back' | 'forward'

/**
 * Returns the command that a keyboard shortcut gives to the tab, such as "close" for Ctrl+W. The code of this function
 * also runs inside web pages, where nothing else from this file exists.
 */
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
