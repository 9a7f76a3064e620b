import { Suspense } from 'react'
import { Outlet } from 'react-router'
import { SecondarySider, type SecondarySiderProps } from '../siders/secondary-sider.tsx'

export const ListLayout = () => <SectionLayout type="file" />
export const TransportLayout = () => <SectionLayout type="transport" />

function SectionLayout({ type }: SecondarySiderProps) {
  return (
    <>
      <aside className="homelayout-sider-level2">
        <SecondarySider type={type} />
      </aside>
      <main className="homelayout-content">
        <Suspense>
          <Outlet />
        </Suspense>
      </main>
    </>
  )
}
