import { envConfig } from '#shared/env-config.ts'
import { getQueryParam } from '#shared/url.ts'

const SEARCH = '全网搜索'

export function getTabTitle(url: string, title: string): string {
  if (!url || !title) return '新标签页'
  const prefix = envConfig.webSearchResultPrefix
  if (!prefix || !url.startsWith(prefix)) return title
  const words = getQueryParam('q', url)
  return words ? `${words}_${SEARCH}` : SEARCH
}
