import { ELinkScheme, linkScheme, withoutQuery } from '#shared/link-saving/links.ts'
import { memberTypeNumber } from '#shared/navigation/members.ts'
import { appQuenta, type QuentaFields } from '#shared/tracking/index.ts'
import { getUrlHost } from '#shared/url.ts'
import type { BrowserState } from '../store.ts'
import { type Find, summarise } from './find.ts'

export const reportKind = (find: Find): string =>
  linkScheme(find.link) === ELinkScheme.Magnet ? 'offline' : find.kind === 'torrent' ? 'BT' : find.kind

/** Sends an event to analytics, with details of the page and of the files found on it. */
export function reportFinds(
  { browser, finds, user }: BrowserState,
  tabId: number,
  method: 'click' | 'exposure' | 'event',
  name: string,
  fields: QuentaFields,
): void {
  const { url = '', title = '', data } = browser.tabs.find(({ id }) => id === tabId) ?? {}
  const about: any = {
    url: withoutQuery(url),
    title,
    host: getUrlHost(url),
    ...data?.stat,
    user_type: memberTypeNumber(user.memberInfo?.member_type),
    ...summarise(finds[tabId]?.list ?? []),
    ...fields,
  }
  appQuenta[method](name, about)
}
