import { matchRoutes, type RouteObject } from 'react-router'
import type { Section } from '../frame-parts.ts'
import { ListScreen } from '../lists/list-screen.tsx'
import { PicturesScreen } from '../pictures-by-date/pictures-screen.tsx'
import { RecentHome } from '../recent/recent-home.tsx'
import { RecentSubScreen } from '../recent/recent-sub-screen.tsx'
import { RecycleScreen } from '../recycle/recycle-screen.tsx'
import { DownloadPanel } from '../transfers/panels/download-panel.tsx'
import { UploadPanel } from '../transfers/panels/upload-panel.tsx'

/**
 * What is drawn for each address, by the section it lies in. A line here gives a screen its route, and its entry in the
 * siders. Neighbours with the same `Component` keep it: it changes its list without being drawn anew. What is seldom
 * opened may be `lazy(() => import(…))`.
 */
export const screens: Readonly<Record<Section, readonly RouteObject[]>> = {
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
    { path: 'recycle', Component: RecycleScreen },
  ],
  transport: [
    { path: 'upload', Component: UploadPanel },
    { path: 'download', Component: DownloadPanel },
  ],
  backup: [],
}

const routes = Object.entries(screens).map(([path, children]) => ({ path, children: [...children] }))

/** Whether an address like "/list/video" leads anywhere. */
export function hasScreen(path: string): boolean {
  return (matchRoutes(routes, path)?.length ?? 0) > 1
}
