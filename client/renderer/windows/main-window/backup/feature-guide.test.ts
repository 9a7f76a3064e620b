import { expect, it } from 'vitest'
import { type GuideState, nextGuide } from './feature-guide.ts'

it('shows the guide of each page once, and waits at least an hour between two guides', () => {
  const config = { guides: ['all', 'upload'].map(page => ({ page, count: 1 })), interval: 1 }
  const minute = 60_000
  let state: GuideState = {}
  const visits: [path: string, at: number][] = [
    ['/list/all', 100],
    ['/transport/upload', 130],
    ['/list/all', 200],
    ['/transport/upload', 210],
    ['/transport/upload', 300],
    ['/list/recent', 400],
  ]
  const shown = visits.filter(([path, at]) => {
    const next = nextGuide(config, path, state, at * minute)
    state = next ?? state
    return next
  })
  expect(shown.map(([, at]) => at)).toEqual([100, 210])
})
