import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { ClipboardWatcher } from './clipboard-watcher.ts'

export const clipboard = ({ shell, applicationManager }: Main) => {
  const clipboardWatcher = new ClipboardWatcher(shell.clipboard, () =>
    applicationManager.broadcast('clipboard:textChange', null),
  )
  return {
    name: 'clipboard',
    afterWindow: () => clipboardWatcher.start(),
    quit: () => clipboardWatcher.stop(),
  } satisfies Capability
}
