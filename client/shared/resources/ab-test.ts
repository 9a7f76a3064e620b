/** Settings for users in an A/B test. A user stays in the test's group even after the test has ended. */
import {
  groupsOf,
  isAbTestGroup,
  keysWhere,
  type MaybeMap,
  type ResourceGroup,
  type ResourceItem,
} from './groups.ts'

function getAbTestHitResourceKeys(map: MaybeMap): string[] {
  return keysWhere(map, isAbTestGroup)
}

export function isAbResDataHasAbtestHit(map: MaybeMap): boolean {
  return getAbTestHitResourceKeys(map).length > 0
}

function getAbTestHitValues(map: MaybeMap): ResourceGroup[][] {
  return getAbTestHitResourceKeys(map).map(key => map![key]!)
}

/** Lists the user's A/B tests for analytics. "@12_3@15_1@" means group 3 of test 12, and group 1 of test 15. */
export function getAbLogType(map: MaybeMap): string {
  const ids = getAbTestHitValues(map)
    .flat()
    .filter(isAbTestGroup)
    .map(group => `${group.test_id}_${group.test_data_id}`)
  return ids.length > 0 ? `@${ids.join('@')}@` : ''
}

export function isHitThisResource(key: string, map: MaybeMap): boolean {
  return groupsOf(key, map)?.some(isAbTestGroup) ?? false
}

export function getAbResourceConfig(key: string, map: MaybeMap): ResourceItem[] | null {
  return groupsOf(key, map)?.find(isAbTestGroup)?.items ?? null
}

export function getPublicShareLinkConfig(key: string, map: MaybeMap): boolean {
  return groupsOf(key, map)?.[0]?.items?.some(item => item.open_public_share === 'true') ?? false
}
