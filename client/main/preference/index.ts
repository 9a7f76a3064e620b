import type { NamedWindows } from '#shared/bridge-methods.ts'
import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { PageUrlMap } from '../windows/page-table.ts'

export const preference = (main: Main) =>
  ({
    name: 'preference',
    windows: { preference: data => openModalPreference(main, data) },
  }) satisfies Capability

/** Opens the settings. `query` selects the tab. */
export async function openModalPreference(
  { windowManager, applicationManager }: Pick<Main, 'windowManager' | 'applicationManager'>,
  { query }: NamedWindows['preference'] = {},
): Promise<void> {
  const parent = applicationManager.getCurWin()?.window
  await windowManager.createSubWindow(PageUrlMap.preference, query, {
    width: 720,
    height: 460,
    // On a small screen, or at a scale of 200 %, the window is smaller and its tabs scroll.
    minWidth: 600,
    minHeight: 300,
    shaped: true,
    ...(parent && { parent }),
  })
}
