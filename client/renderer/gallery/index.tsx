import { createRoot } from 'react-dom/client'
import { createMemoryRouter, type RouteObject, RouterProvider } from 'react-router'
import { getQueryParam } from '#shared/url.ts'
import { startPage } from '../foundation/start-page.ts'
import { KitProvider } from '../look/kit.tsx'
import '../look/window.css'
import { provideToFrame } from '../windows/main-window/frame-parts.ts'
import { HomeLayout } from '../windows/main-window/layout/home-layout.tsx'
import { ListLayout, TransportLayout } from '../windows/main-window/layout/section-layouts.tsx'
import { RouteErrorPage } from '../windows/main-window/routes/route-error-page.tsx'
import { ControlsSheet } from './controls-sheet.tsx'
import { showUser } from './users.ts'

// A sample page with all shared controls, such as buttons and switches. The page works without a signed-in user and
// without the cloud service.
startPage({ reports: false })
showUser(getQueryParam('tier') ?? 'NORMAL')

const nothing = () => {}
provideToFrame({
  addActions: {
    createBt: nothing,
    createUrl: nothing,
    backups: () => [
      { text: '添加备份文件夹', handleClick: nothing },
      { text: '已开启微信备份', disabled: true, handleClick: nothing },
      { text: '开启QQ备份', handleClick: nothing },
      { text: '开启桌面备份', handleClick: nothing },
      { text: '开启文档备份', handleClick: nothing },
      { text: '开启下载备份', handleClick: nothing },
    ],
  },
  running: { transport: { count: 128 } },
  transportCounts: { upload: 3, download: 125, cloud: 0, file_transfer: 12 },
})

const anySheet: RouteObject[] = [{ path: '*', Component: ControlsSheet }]
const router = createMemoryRouter(
  [
    {
      path: '/',
      Component: HomeLayout,
      ErrorBoundary: RouteErrorPage,
      children: [
        { path: 'list', Component: ListLayout, children: anySheet },
        { path: 'transport', Component: TransportLayout, children: anySheet },
        { path: 'backup', Component: ControlsSheet },
      ],
    },
  ],
  { initialEntries: [getQueryParam('path') ?? '/list/all'] },
)

createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <div className="main-window">
      <RouterProvider router={router} useTransitions={false} />
    </div>
  </KitProvider>,
)
