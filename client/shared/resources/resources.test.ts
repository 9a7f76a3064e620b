import { expect, it } from 'vitest'
import { formatTimestamp } from '../formats/times.ts'
import { getAbLogType, isHitThisResource } from './ab-test.ts'
import { getGreyResourceConfig, getGreyScaleLogType } from './grey-release.ts'
import { GUIDE_LIST, type ResourceMap } from './groups.ts'
import { readResources } from './read-resources.ts'
import {
  getNormalResourceConfig,
  getResourceConfig,
  getResourceData,
  isHitSwitchAbTestConfig,
} from './resource-config.ts'
import { filterTargeted, getGuideList, getNewPeopleGuideList, matchFlag } from './targeting.ts'

const nowS = Date.now() / 1000
const past = { start_time: '1', end_time: '2' }
const open = { start_time: Math.floor(nowS - 100), end_time: String(Math.floor(nowS + 100)) }
const test = { test_id: '12', test_data_id: '3' }
const map: ResourceMap = {
  ended: [{ ...test, ...past, items: [{ is_open: 'true' }] }],
  both: [{ items: [{ from: 'grey' }] }, { ...test, ...open, items: [{ from: 'test', is_open: 'true' }] }],
  sug_search: [{ ...past }, { ...open, items: [{ a: 1 }] }],
  half: [{ test_id: '1', items: [{}] }],
  empty: [],
}

it('a user stays in the group of an A/B test that has ended, but no longer gets its settings', () => {
  expect(isHitThisResource('ended', map)).toBe(true)
  expect([getResourceData('ended', map), getResourceConfig('ended', map)]).toEqual([[], null])
})

it('if the service sends a setting twice, the value from an A/B test is used', () => {
  expect(getResourceConfig('both', map)?.[0]?.from).toBe('test')
  expect(getGreyResourceConfig('both', map)?.[0]?.from).toBe('grey')
  expect(
    ['both', 'ended', 'half', 'none', 'constructor'].map(key => isHitSwitchAbTestConfig(key, map)),
  ).toEqual([true, false, false, false, false])
})

it("analytics gets a list of the user's A/B tests, and a list of the settings that belong to no such test", () => {
  expect([getAbLogType(map), getGreyScaleLogType(map)]).toEqual(['@12_3@12_3@', '@both@sug_search@'])
  expect([getAbLogType(null), getGreyScaleLogType({})]).toEqual(['', ''])
})

it('uses the valid resource group that expires last', () => {
  const groups = [{ ...open }, { ...open, end_time: nowS + 500, items: [{ last: true }] }, {}]
  expect(getNormalResourceConfig('k', { k: groups })?.items).toEqual([{ last: true }])
})

it.each([
  ['0', false, true],
  ['0', true, false],
  ['1', true, true],
  ['', true, true],
  ['0', undefined, false],
])(
  'matchFlag("%s", %s) returns %s: "0" requires false, "1" requires true, and "" allows every value',
  (flag, value, matches) => {
    expect(matchFlag(flag, value)).toBe(matches)
  },
)

const TODAY = formatTimestamp(Date.now(), 'YYYY-MM-DD')

it.each([
  { item: { space_size: '1024' }, user: { surplus: 1_073_741_824 }, meant: true },
  { item: { space_size: '1024' }, user: { surplus: 1_073_741_825 }, meant: false },
  { item: { member_type: ['NORMAL'] }, user: {}, meant: true },
  { item: { member_type: ['NORMAL'] }, user: { isExpVip: true }, meant: false },
  { item: { member_type: [] }, user: {}, meant: false },
  { item: { backup_doc_type: '0' }, user: {}, meant: true },
  { item: { cycle_start_time: '2020-01-01', cycle_end_time: '2020-02-01' }, user: {}, meant: false },
  { item: { cycle_start_time: TODAY, cycle_end_time: TODAY }, user: {}, meant: true },
])('whether the user $user sees an item with the conditions $item: $meant', ({ item, user, meant }) => {
  expect(filterTargeted([item], user)).toEqual(meant ? [item] : [])
})

it('lists guides from new to old, with a separate list for new users', () => {
  const list = [
    { key: 'a', is_newpeople: '0' },
    { key: 'b', is_newpeople: '1' },
    { key: 'c', is_newpeople: '0' },
  ]
  const guides = { [GUIDE_LIST]: [{ items: [{ list }] }] }
  expect(getGuideList(guides, {}).map(guide => guide.key)).toEqual(['c', 'a'])
  expect(getNewPeopleGuideList(guides, {}).map(guide => guide.key)).toEqual(['b'])
  expect(getGuideList({ [GUIDE_LIST]: [{ items: [] }] }, {})).toEqual([])
})

it.each([
  { given: [null, { items: [null, { list: [null, { a: null }] }] }], read: [{ items: [{ list: [{}] }] }] },
  { given: [{ items: { title: ['no text'], pages: 'all' } }], read: [{ items: [{ pages: ['all'] }] }] },
  { given: [{ items: [{ member_type: { VIP: 1 } }] }, 'on'], read: [{ items: [{ member_type: [] }] }] },
  {
    given: [{ items: [{ info: 'x', button: { click_data: null, text: 1 } }] }],
    read: [{ items: [{ button: { text: 1 } }] }],
  },
  { given: 'on', read: [] },
])('readResources keeps only the valid parts of $given', ({ given, read }) => {
  expect(readResources({ key: given })).toStrictEqual({ key: read })
})

it.each([null, undefined, [], 7])('readResources(%j) returns no resources', given => {
  expect(readResources(given)).toEqual({})
})
