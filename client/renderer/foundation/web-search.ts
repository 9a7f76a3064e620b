import { envConfig } from '#shared/env-config.ts'
import { ensureUrlScheme, isUrlLike } from '#shared/url.ts'
import { bridge } from './bridge.ts'

export interface WebSearch {
  /** Words, or the address of a page. */
  readonly query: string
  /** How it was asked for: "search_enter", "from_hotquery" … */
  readonly method: string
  /** Where: "clouddrive_frame". */
  readonly scene: string
}

export function getWebSearchUrl({ query, method, scene }: WebSearch): string {
  if (isUrlLike(query)) return ensureUrlScheme(query)
  const fields = { from: 'jwvframenew_pcnetdisk', q: query, snum: '20', saef: '1' }
  return (
    envConfig.webSearchResultPrefix +
    String(new URLSearchParams({ ...fields, quenta_stat: `method=${method}@scene=${scene}` }))
  )
}

/** The page itself, or what the web has on the words. */
export async function searchWeb(search: WebSearch): Promise<void> {
  await bridge.invoke('sys.openUrlWindow', { url: getWebSearchUrl(search) })
}
