import { type ResourceMap, SEARCH_HOT_RECOMMEND } from '#shared/resources/groups.ts'
import { getResourceConfig } from '../../../foundation/resource-config.ts'
import { isWebSearchOffered } from '../../../foundation/web-search.ts'

export interface HotQuery {
  readonly label: string
  /** What is searched for. */
  readonly value: string
}

/** What the operator proposes, in his order, and what the field says between. */
export function readHotQueries(map: ResourceMap | undefined): {
  readonly queries: readonly HotQuery[]
  readonly defaultLabel: string
  /** The web can be searched, too. */
  readonly hasWeb: boolean
} {
  const items = getResourceConfig(SEARCH_HOT_RECOMMEND, map) ?? []
  const queries = items
    .filter(({ sn, label, value }) => sn !== undefined && label && value)
    .sort((a, b) => Number(a['sn']) - Number(b['sn']))
    .map(({ label, value }) => ({ label: String(label), value: String(value) }))
  const defaultLabel = String(items.find(item => item['default_label'])?.['default_label'] ?? '搜索网盘文件')
  return {
    queries,
    defaultLabel,
    hasWeb: isWebSearchOffered(map),
  }
}
