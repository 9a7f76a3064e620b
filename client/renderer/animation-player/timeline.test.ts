import { expect, it } from 'vitest'
import { Timeline, type TimelineOptions } from './timeline.ts'

/** Ten frames a second, from frame 0 to 10. */
const TIMING = { ip: 0, op: 10, fr: 10 }

/** What it shows and tells in steps of so many ms; the frame events only where they are asked for. */
function play(options: TimelineOptions, steps: readonly number[], prepare = (_: Timeline) => {}) {
  const timeline = new Timeline(TIMING, options)
  timeline.isPaused = false
  const told: string[] = []
  const frames: number[] = []
  timeline.on('loopComplete', () => told.push('loop')).on('complete', () => told.push('complete'))
  prepare(timeline)
  for (const ms of steps) timeline.step(ms, frame => frames.push(Math.round(frame * 100) / 100))
  return { frames, told, timeline }
}
const tenth = (count: number) => Array.from({ length: count }, () => 400)

it.each([
  ['once', {}, tenth(4), [4, 8, 10], ['complete']],
  ['three times', { repeats: 2 }, tenth(9), [4, 8, 2, 6, 0, 4, 8, 10], ['loop', 'loop', 'complete']],
  ['there and back', { repeats: 1, alternate: true }, tenth(7), [4, 8, 8, 4, 0], ['loop', 'complete']],
  ['without end', { infinite: true }, tenth(6), [4, 8, 2, 6, 0, 4], ['loop', 'loop']],
  ['after a wait', { wait: 500 }, tenth(4), [0, 0, 4, 8], []],
  ['with a pause before each time', { repeats: 1, delay: 400 }, tenth(6), [0, 4, 8, 2, 2, 6], ['loop']],
  ['twice as fast', { timeScale: 2 }, tenth(2), [8, 10], ['complete']],
  ['a part of it', { segments: { end: [6, 9] }, initSegment: 'end' }, tenth(2), [9], ['complete']],
  ['on after its end', { overlapMode: true }, tenth(4), [4, 8, 12, 16], ['complete']],
  [
    'less than a frame',
    { infinite: true, segments: { a: [3, 3.5] }, initSegment: 'a' },
    tenth(2),
    [3, 3],
    ['loop', 'loop'],
  ],
] satisfies [string, TimelineOptions, number[], number[], string[]][])(
  'plays %s',
  (_, options, steps, frames, told) => {
    expect(play(options, steps)).toMatchObject({ frames, told })
  },
)

it('runs back, and tells of a frame when it has left it', () => {
  const reached: string[] = []
  const { frames } = play({}, [20, 40, 40], timeline => {
    timeline.goTo(10, true)
    timeline.direction = -1
    for (const frame of [9, 10]) timeline.on(`@${frame}`, () => reached.push(`@${frame}`))
  })
  expect(frames).toEqual([9.8, 9.4, 9])
  expect(reached).toEqual(['@9'])
  expect(play({}, [980, 40], ({ on }) => on).frames).toEqual([9.8, 10])
})

it('goes on from the end only when it is played anew', () => {
  const { timeline, told } = play({ segments: { middle: [4, 6] } }, tenth(3))
  const draw = () => void told.push('drawn')
  timeline.goTo(2, true)
  timeline.step(400, draw)
  expect(told).toEqual(['complete'])
  expect(timeline.playSegment('nowhere')).toBe(false)
  expect(timeline.playSegment('middle')).toBe(true)
  timeline.step(100, draw)
  expect([timeline.frame, timeline.isRunning]).toEqual([5, true])
  timeline.playSegment([7, Number.NaN])
  timeline.step(100, draw)
  expect(timeline.frame).toBe(8)
})
