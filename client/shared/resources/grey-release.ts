/** Settings that the operator of the drive service gives to some users for a limited time, without an A/B test. */
import {
  groupsOf,
  isGreyGroup,
  isInTime,
  keysWhere,
  type MaybeMap,
  type ResourceGroup,
  type ResourceItem,
} from './groups.ts'

const isHit = (group: ResourceGroup) => isGreyGroup(group) && isInTime(group)

function getGreyHitResourceKeys(map: MaybeMap): string[] {
  return keysWhere(map, isHit)
}

export function isAbResDataHasGreyScaleHit(map: MaybeMap): boolean {
  return getGreyHitResourceKeys(map).length > 0
}

/** Lists the settings that apply to this user, for analytics: "@sug_search@pc_guide_list@". */
export function getGreyScaleLogType(map: MaybeMap): string {
  const keys = getGreyHitResourceKeys(map)
  return keys.length > 0 ? `@${keys.join('@')}@` : ''
}

export function isHitThisResource(key: string, map: MaybeMap): boolean {
  return groupsOf(key, map)?.some(isHit) ?? false
}

export function getResourceData(key: string, map: MaybeMap): ResourceGroup[] | null {
  return isHitThisResource(key, map) ? groupsOf(key, map) : null
}

/** Returns the content of a setting for users outside of A/B tests. Null if the setting doesn't apply at present. */
export function getGreyResourceConfig(key: string, map: MaybeMap): ResourceItem[] | null {
  return getResourceData(key, map)?.find(isGreyGroup)?.items ?? null
}
