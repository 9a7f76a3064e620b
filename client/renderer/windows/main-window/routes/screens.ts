import { matchRoutes, type RouteObject } from 'react-router'
import { capabilities } from '../capability.ts'
import type { Section } from '../frame-parts.ts'
import { ListScreen } from '../lists/list-screen.tsx'
import { PicturesScreen } from '../pictures-by-date/pictures-screen.tsx'
import { RecentHome } from '../recent/recent-home.tsx'
import { RecentSubScreen } from '../recent/recent-sub-screen.tsx'
import { DownloadPanel } from '../transfers/panels/download-panel.tsx'
import { UploadPanel } from '../transfers/panels/upload-panel.tsx'

/**
 * The drive's own lists and the transfers; all other screens come with their capability. Neighbours with the same
 * `Component` keep it: it changes its list without being drawn anew.
 */
const ownScreens: Readonly<Record<Section, readonly RouteObject[]>> = {
  list: [
    { path: 'all/*', Component: ListScreen },
    { path: 'recent', Component: RecentHome },
    { path: 'recent/*', Component: RecentSubScreen },
    { path: 'img', Component: PicturesScreen },
    { path: 'video', Component: ListScreen },
    { path: 'doc', Component: ListScreen },
    { path: 'music', Component: ListScreen },
    { path: 'bt', Component: ListScreen },
    { path: 'search', Component: ListScreen },
    { path: 'save/*', Component: ListScreen },
  ],
  transport: [
    { path: 'upload', Component: UploadPanel },
    { path: 'download', Component: DownloadPanel },
  ],
  backup: [],
}

/** What is drawn for each address of a section. */
export function screensOf(section: Section): RouteObject[] {
  return [...ownScreens[section], ...capabilities().flatMap(({ screens }) => screens?.[section] ?? [])]
}

let routes: RouteObject[] | undefined

/** Whether an address like "/list/video" leads anywhere. */
export function hasScreen(path: string): boolean {
  routes ??= (['list', 'transport', 'backup'] as const).map(section => ({
    path: section,
    children: screensOf(section),
  }))
  return (matchRoutes(routes, path)?.length ?? 0) > 1
}
