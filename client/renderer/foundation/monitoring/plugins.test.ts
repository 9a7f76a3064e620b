import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { envConfig } from '#shared/env-config.ts'
import type { MonitorRecord } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { ACTION, ActionBlocks } from './action-blocks.ts'
import { getElementPath, getElementText, slowInputs } from './fluency.ts'
import { getPageFields } from './page-fields.ts'
import { hidePrivate } from './page-settings.ts'
import { calculateStages } from './perf.ts'

describe('monitoring how smoothly a page scrolls', () => {
  const reports: MonitorRecord[] = []
  let blocks: ActionBlocks
  beforeEach(() => {
    vi.useFakeTimers({ now: new Date('2026-01-01T00:00:10') })
    reports.length = 0
    blocks = new ActionBlocks(
      record => void reports.push(record),
      () => ({ w_ref: '/list' }),
    )
  })
  afterEach(() => void vi.useRealTimers())
  const burst = () => {
    for (let n = 0; n < 5; n++) {
      blocks.act(ACTION.scroll, performance.now())
      vi.advanceTimersByTime(50)
    }
  }

  it('reports scrolling together with the long tasks that have delayed it', () => {
    burst()
    expect(blocks.pushLagEvent({ startTime: performance.now(), duration: 200 })).toBe(true)
    expect(blocks.pushLagEvent({ startTime: performance.now(), duration: 400 })).toBe(true)
    vi.advanceTimersByTime(1100)
    const found = {
      category: 18,
      w_type: 1,
      w_cored: 1,
      wl_cnt: 1,
      wl_lagcnt: 2,
      wl_lagmax: 400,
      wl_lagavg: 300,
    }
    expect(reports).toMatchObject([{ ...found, w_ref: '/list', _reportNow: false }])
    expect(blocks.pushLagEvent({ startTime: performance.now(), duration: 200 })).toBe(false)
  })

  it('reports every minute how often the page has scrolled without a delay', () => {
    burst()
    vi.advanceTimersByTime(2000)
    burst()
    vi.advanceTimersByTime(46_000)
    expect(reports).toEqual([])
    vi.advanceTimersByTime(2000)
    expect(reports).toMatchObject([{ w_cored: 0, wl_cnt: 2 }])
  })

  it('reports a delay during scrolling as soon as the page is hidden, and only once', () => {
    burst()
    blocks.pushLagEvent({ startTime: performance.now(), duration: 200 })
    blocks.forceFireData()
    expect(reports).toMatchObject([{ w_cored: 1, _reportNow: true }])
    vi.advanceTimersByTime(60_000)
    expect(reports).toHaveLength(1)
  })
})

it('reports only the longest event of each click, and only if it was slow', () => {
  const event = (interactionId: number, duration: number, processed = 5) => ({
    ...{ interactionId, duration, startTime: 0, processingStart: 10, processingEnd: 10 + processed },
  })
  const slow = [
    event(7, 320),
    event(0, 310),
    event(7, 400),
    event(3, 500),
    event(4, 300, 1),
    event(5, 60_001),
    event(6, 104),
  ]
  expect(slowInputs(slow).map(({ duration }) => duration)).toEqual([310, 500, 400])
})

it('describes an element by its path from the nearest element with an id', () => {
  const node = (tagName: string, parentNode: object | null, more = {}) =>
    ({ tagName, parentNode, nodeName: tagName, className: '', id: '', ...more }) as unknown as Node
  const list = node('DIV', node('BODY', null), { id: 'list' })
  const row = node('LI', list, { className: ' row  chosen ' })
  expect(getElementPath(node('SPAN', row))).toBe('#list>li.row.chosen>span')
  expect(getElementPath(null)).toBe('')
  expect(getElementPath(node('P', node('x'.repeat(100), null)))).toBe('p')
})

it.each([
  { page: '/index.html', text: 'x'.repeat(26), reported: `${'x'.repeat(24)}...` },
  { page: '/index.html', text: '链接 密码：Ab12', reported: '链接 密码：***' },
  { page: '/window-explorer.html', text: 'a site', reported: '' },
])('reports a click on "$text" in $page as "$reported"', ({ page, text, reported }) => {
  expect(getElementText({ textContent: text } as Node, page)).toBe(reported)
})

it('reports the address of a picture from the drive, but only "external" for a picture from another site', () => {
  const picture = shell.pictureUrl('https://visited.test/a b.png', { publicOnly: true })
  const own = shell.pictureUrl('https://drive.test/a.png')
  expect(hidePrivate(`"${picture}" "${own}"`, '/index.html')).toBe(
    '"/external" "/picture?url=https%3A%2F%2Fdrive.test%2Fa.png"',
  )
})

it('reports the title of a window without the name of the film in it', () => {
  const page = { devicePixelRatio: 1, screen: {}, location: { hash: '' } }
  const titles = ['Vemlo网盘', '家 - 2026.mp4 - 视频播放器'].map(title => {
    for (const [name, value] of Object.entries({ ...page, document: { title } })) vi.stubGlobal(name, value)
    return getPageFields()['w_title']
  })
  vi.unstubAllGlobals()
  expect(titles).toEqual(['Vemlo网盘', '视频播放器'])
})

it('removes the addresses of visited sites from the reports of windows that can show such sites', () => {
  const request = `${envConfig.cloudDriveUrl}/1/file/search`
  const line = `{"w_res":"${request}","w_param":"q=https%3A%2F%2Fvisited.test%2Fa&_page=1","w_msg":"no https://visited.test/b"}`
  const hidden = `{"w_res":"${request}","w_param":"q=external&_page=1","w_msg":"no external"}`
  expect(hidePrivate(line, '/modal-search.html')).toBe(hidden)
  expect(hidePrivate(line, '/index.html')).toBe(line)
})

it.each([
  { why: 'the page has loaded normally', change: {}, w_total: 80.13 },
  {
    why: 'the time of one stage is missing',
    change: { domainLookupEnd: -5, domainLookupStart: 1 },
    w_total: 80.13,
  },
  { why: 'the computer slept during the load', change: { loadEventEnd: 70_000 }, w_total: undefined },
])('reports $w_total as the total load time if $why', ({ change, w_total }) => {
  const marks = new Proxy({ loadEventEnd: 80.128, ...change } as any, {
    get: (target, name) => target[name] ?? 0,
  })
  expect(calculateStages(marks)?.['w_total']).toBe(w_total)
})
