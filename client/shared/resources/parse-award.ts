import { type MaybeMap, PARSE_RESOURCE_AWARD } from './groups.ts'
import { getResourceConfig } from './resource-config.ts'

interface ParseAward {
  readonly productId: string
  /** How much extra space the user gets, for example "10GB". */
  readonly size?: string
  /** How long the user can use the extra space, for example "7天" (7 days). */
  readonly day?: string
}

/** The extra space that the user gets for saving a link; undefined if there is none at present. */
export function findAward(map: MaybeMap, productId: string): ParseAward | undefined {
  const awards = getResourceConfig(PARSE_RESOURCE_AWARD, map) as readonly ParseAward[] | null
  return awards?.find(award => award.productId === productId)
}
