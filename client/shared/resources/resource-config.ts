/** Reads the operator's settings for the user, whether they come from an A/B test or not. */
import * as abTest from './ab-test.ts'
import * as grey from './grey-release.ts'
import {
  groupsOf,
  hasWindow,
  isAbTestGroup,
  isGreyGroup,
  isInTime,
  type MaybeMap,
  type ResourceGroup,
  type ResourceItem,
} from './groups.ts'

export function isHitThisResource(key: string, map: MaybeMap): boolean {
  return abTest.isHitThisResource(key, map) || grey.isHitThisResource(key, map)
}

export function getResourceData(key: string, map: MaybeMap): ResourceGroup[] | null {
  if (!isHitThisResource(key, map)) return null
  return groupsOf(key, map)!.filter(group => isInTime(group))
}

export function getResourceConfig(key: string, map: MaybeMap): ResourceItem[] | null {
  const groups = getResourceData(key, map)
  return (groups?.find(isAbTestGroup) ?? groups?.find(isGreyGroup))?.items ?? null
}

/**
 * If several groups apply now, returns the one that ends last. A group without a period is returned only if no other
 * group applies.
 */
export function getNormalResourceConfig(key: string, map: MaybeMap): ResourceGroup | undefined {
  const endOf = (group: ResourceGroup) => (hasWindow(group) ? Number(group.end_time) : 0)
  return groupsOf(key, map)
    ?.toSorted((a, b) => endOf(b) - endOf(a))
    .find(group => isInTime(group))
}

export function isHitSwitchAbTestConfig(key: string, map: MaybeMap): boolean {
  return getResourceConfig(key, map)?.[0]?.is_open === 'true'
}
