import { expect, it } from 'vitest'
import { getCapacityView } from './capacity-view.ts'

it.each([
  [
    { used: 0, total: 0 },
    { percent: 0, state: '', text: '升级至 6TB 空间' },
  ],
  [
    { used: 60, total: 100 },
    { state: 'medium', clickLevel: 1, exposedLevel: 2 },
  ],
  [
    { used: 80, total: 100 },
    { state: 'warning', text: '空间告急，立获6T', clickLevel: 2, exposedLevel: 2 },
  ],
  [
    { used: 100, total: 100 },
    { state: 'warning', clickLevel: 3 },
  ],
  [
    { used: 100.5, total: 100, isSVip: true },
    { percent: 100.5, state: 'error', text: '容量已满' },
  ],
  [
    { used: 1, total: 3, isSVip: true },
    { percent: 33.33, state: '', text: '至臻会员权益享受中' },
  ],
])('a drive with %o shows %o', (drive, shown) => {
  expect(getCapacityView({ isSVip: false, vipName: '至臻会员', ...drive })).toMatchObject(shown)
})
