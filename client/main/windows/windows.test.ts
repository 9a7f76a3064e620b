import { expect, it } from 'vitest'
import { envConfig } from '#shared/env-config.ts'
import { driveFileOf, filmOf, isDocumentPage } from './drive-site.ts'
import { appendQuery, pageNameOf } from './page-table.ts'
import { besideParent, fromCorner } from './placement.ts'

const workArea = { x: 100, y: 0, width: 1000, height: 800 }
const size = { width: 240, height: 265 }

it.each([
  { why: 'below, right edges aligned', parent: { x: 500, y: 100 }, at: { x: 398, y: 155 } },
  { why: 'above if there is no room below', parent: { x: 500, y: 600 }, at: { x: 398, y: 330 } },
  { why: 'inside the right edge of the screen', parent: { x: 1050, y: 100 }, at: { x: 860, y: 155 } },
  { why: 'inside the left edge of the screen', parent: { x: 100, y: 100 }, at: { x: 100, y: 155 } },
])('places a window beside its parent: $why', ({ parent, at }) => {
  expect(besideParent({ ...parent, width: 138, height: 50 }, size, workArea)).toEqual(at)
})

it('places a window at the given distances from the edges of the screen', () => {
  expect(fromCorner({ right: 20, bottom: 300 }, size, workArea)).toEqual({ x: 840, y: 235 })
  expect(fromCorner({ left: 20, top: 30 }, size, workArea)).toEqual({ x: 120, y: 30 })
  expect(fromCorner({ bottom: 0 }, size, workArea)).toEqual({ y: 535 })
})

it('finds the page that belongs to the name of a window, and adds a query to an address', () => {
  const names = ['floatingList', 'activity_notice', 'main', 'constructor', 'award']
  expect(names.map(pageNameOf)).toEqual(['floating-window-list', 'activity-notice', 'main', null, null])
  expect(appendQuery('a.html', { tab: '关于&b', none: undefined, n: 1 })).toBe(
    'a.html?tab=%E5%85%B3%E4%BA%8E%26b&n=1',
  )
  expect(appendQuery('a.html?x=1', { y: 2 })).toBe('a.html?x=1&y=2')
  expect(appendQuery('a.html', {})).toBe('a.html?')
})

it("recognises the address of a film or a file only on the drive's own site", () => {
  const site = new URL(envConfig.cloudPanUrl).origin
  expect(filmOf(`${site}/list#/video/F1?width=1200`)).toBe('F1')
  expect(driveFileOf(`${site}/list/content/F%202/a.pdf?a=1`)).toBe('F 2')
  expect(['#docpdf/F1', '#doc', '#video/F1'].map(place => isDocumentPage(`${site}/list/${place}`))).toEqual([
    true,
    false,
    false,
  ])
  for (const other of [`${site}.a.test`, 'https://a.test', '']) {
    const found = [filmOf(`${other}/list#/video/F1`), driveFileOf(`${other}/list/content/F1`)]
    expect(found).toEqual([undefined, undefined])
  }
})
