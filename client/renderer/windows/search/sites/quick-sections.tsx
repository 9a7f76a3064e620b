import { type ReactNode, useMemo, useState } from 'react'
import { appQuenta } from '#shared/tracking/index.ts'
import { isSecondClick } from '../../../controls/second-click.ts'
import { readAssociationConfig, writeAssociationConfig } from '../../../foundation/search-history.ts'
import closePicture from '../../../pictures/tips/close-dark.svg'
import { getPopularSites } from './records.ts'
import { SiteRow } from './site-row.tsx'
import { aboutBookmark, aboutVisit, openSite, useBookmarks, useVisits } from './use-sites.ts'

const SPOT = { c: 'frame_top', d: 'search' }
const MOST_BOOKMARKS = 5
const MOST_SITES = 6

interface QuickSectionsProps {
  readonly scene: string
  readonly onAllBookmarks: () => void
}

/** The first bookmarks, and the sites that the user visits often. */
export function QuickSections({ scene, onAllBookmarks }: QuickSectionsProps) {
  const { list = [], isLoading } = useBookmarks()
  const { pages = [], uncount } = useVisits()
  const bookmarks = list.filter(one => !one.is_dir).slice(0, MOST_BOOKMARKS)
  const sites = useMemo(() => getPopularSites(pages).slice(0, MOST_SITES), [pages])
  return (
    <>
      {bookmarks.length > 0 && (
        <Section
          title="从书签访问"
          isLoading={isLoading}
          flag="bmIsShow"
          event="websearch_bookmark_hide"
          scene={scene}
          more={
            <button
              type="button"
              className="asso-btn-text"
              onClick={() => {
                appQuenta.click('websearch_bookmark_all', { ...SPOT, scene })
                onAllBookmarks()
              }}
            >
              查看所有书签
            </button>
          }
        >
          {bookmarks.map(one => (
            <SiteRow
              key={one.guid}
              icon={one.icon_url}
              label={one.name}
              address={one.url ?? ''}
              onOpen={() => {
                appQuenta.click('websearch_bookmark_click', { ...SPOT, scene, ...aboutBookmark(one) })
                openSite(one.url ?? '', 'from_bookmark', scene)
              }}
            />
          ))}
        </Section>
      )}
      {sites.length > 0 && (
        <Section title="经常访问" flag="historyIsShow" event="websearch_popular_webview_hide" scene={scene}>
          <div className="popular-sites">
            {sites.map(site => (
              <SiteRow
                key={site.id}
                icon={site.icon_url}
                label={site.name || site.url}
                isTile
                onOpen={() => {
                  const about = { ...SPOT, scene, ...aboutVisit(site) }
                  appQuenta.click('websearch_popular_webview_click', about)
                  openSite(site.url, 'from_popular_webview', scene)
                }}
              >
                <button
                  type="button"
                  className="history-record__tagDelete"
                  title="移除"
                  aria-label={`移除${site.name}`}
                  onClick={event => isSecondClick(event) || void uncount(site.url)}
                >
                  <img src={closePicture} width={8} height={8} alt="" />
                </button>
              </SiteRow>
            ))}
          </div>
        </Section>
      )}
    </>
  )
}

interface SectionProps {
  readonly title: string
  readonly isLoading?: boolean
  /** The key under which the storage remembers whether the section is open. */
  readonly flag: 'bmIsShow' | 'historyIsShow'
  readonly event: string
  readonly scene: string
  readonly more?: ReactNode
  readonly children: ReactNode
}

function Section({ title, isLoading = false, flag, event, scene, more, children }: SectionProps) {
  const [isOpen, setOpen] = useState(() => readAssociationConfig()[flag] !== '0')
  return (
    <section className="quick-section">
      <header>
        <h2 className="asso-desc-title" aria-busy={isLoading}>
          {title}
        </h2>
        <button
          type="button"
          className="asso-btn-text"
          aria-expanded={isOpen}
          onClick={() => {
            appQuenta.click(event, { ...SPOT, scene, function: isOpen ? 'hide' : 'show' })
            writeAssociationConfig({ [flag]: isOpen ? '0' : '1' })
            setOpen(!isOpen)
          }}
        >
          {isOpen ? '隐藏' : '显示'}
        </button>
        {more}
      </header>
      {isOpen && children}
    </section>
  )
}
