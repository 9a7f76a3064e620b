import { envConfig } from '#shared/env-config.ts'
import type { MenuItem } from '#shell/host'
import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { APP_NAME } from '../start/app-name.ts'

const SEPARATOR: MenuItem = { type: 'separator' }

/** Entries that open windows come with their windows. */
export function buildMenu(main: Main, platform: string = process.platform): readonly MenuItem[] {
  const items = platform === 'darwin' ? menuBar(main) : trayMenu(main)
  main.shell.dialogs.setApplicationMenu(items)
  return items
}

/** Without a tray icon, the title areas of the login and the main window open its menu. */
export function setUpMenu(main: Main): void {
  const items = buildMenu(main)
  const { shell, applicationManager } = main
  if (shell.abilities.trayIcon) return
  shell.windows.on('opened', window => {
    window.on('title-menu', at => {
      if (!applicationManager.windows.some(managed => managed.window === window)) return
      shell.dialogs.popupMenu(items, window, at).catch(error => log.error('[Menu] can not be shown', error))
    })
  })
}

function trayMenu({ applicationManager, quit }: Main): readonly MenuItem[] {
  return [
    { label: `打开${APP_NAME}`, click: () => void applicationManager.reshowWin() },
    SEPARATOR,
    { label: '退出', click: () => void quit() },
  ]
}

/** Editing and its keys are the browser's own. */
function menuBar({ shell, quit }: Main): readonly MenuItem[] {
  const { windows, system } = shell
  return [
    {
      label: APP_NAME,
      submenu: [{ label: `退出${APP_NAME}`, accelerator: 'Command+Q', click: () => void quit() }],
    },
    {
      label: '窗口',
      submenu: [
        { label: '最小化', accelerator: 'Command+M', click: () => void windows.focused()?.minimize() },
        { label: '关闭', accelerator: 'Command+W', click: () => void windows.focused()?.close() },
        SEPARATOR,
        {
          label: '前置全部窗口',
          click: () => {
            for (const window of windows.all()) if (window.isVisible()) void window.focus()
          },
        },
      ],
    },
    {
      label: '帮助',
      submenu: [{ label: `${APP_NAME}帮助`, click: () => void system.openExternal(envConfig.cloudPanUrl) }],
    },
  ]
}
