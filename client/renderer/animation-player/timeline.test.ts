import { expect, it } from 'vitest'
import { Timeline, type TimelineOptions } from './timeline.ts'

/** Ten frames a second, from frame 0 to 10. */
const TIMING = { ip: 0, op: 10, fr: 10 }

class TestTimeline extends Timeline {
  readonly frames: number[] = []

  constructor(options: TimelineOptions) {
    super(options)
    this.setTiming(TIMING)
    this.isPaused = false
  }
  protected override draw(frame: number): void {
    this.frames.push(Math.round(frame * 100) / 100)
  }
}

/**
 * Plays the timeline in steps of these lengths, in ms, and returns the shown frames and the events. Frame events are
 * included only if `prepare` listens to them.
 */
function play(options: TimelineOptions, steps: readonly number[], prepare = (_: Timeline) => {}) {
  const timeline = new TestTimeline(options)
  const events: string[] = []
  timeline.on('loopComplete', () => events.push('loop')).on('complete', () => events.push('complete'))
  prepare(timeline)
  timeline.frames.length = 0
  for (const ms of steps) timeline.update(ms)
  return { frames: timeline.frames, events, timeline }
}
const tenth = (count: number) => Array.from({ length: count }, () => 400)

it.each([
  ['once', {}, tenth(4), [4, 8, 10], ['complete']],
  ['three times', { repeats: 2 }, tenth(9), [4, 8, 2, 6, 0, 4, 8, 10], ['loop', 'loop', 'complete']],
  ['there and back', { repeats: 1, alternate: true }, tenth(7), [4, 8, 8, 4, 0], ['loop', 'complete']],
  ['without end', { infinite: true }, tenth(6), [4, 8, 2, 6, 0, 4], ['loop', 'loop']],
  ['after a wait', { wait: 500 }, tenth(4), [0, 0, 4, 8], []],
  ['with a pause before each pass', { repeats: 1, delay: 400 }, tenth(6), [0, 4, 8, 2, 2, 6], ['loop']],
  ['twice as fast', { timeScale: 2 }, tenth(2), [8, 10], ['complete']],
  ['only one segment', { segments: { end: [6, 9] }, initSegment: 'end' }, tenth(2), [9], ['complete']],
  ['on beyond its end', { overlapMode: true }, tenth(4), [4, 8, 12, 16], ['complete']],
  [
    'a segment that is shorter than a frame',
    { infinite: true, segments: { a: [3, 3.5] }, initSegment: 'a' },
    tenth(2),
    [3, 3],
    ['loop', 'loop'],
  ],
] satisfies [string, TimelineOptions, number[], number[], string[]][])(
  'plays %s',
  (_, options, steps, frames, events) => {
    expect(play(options, steps)).toMatchObject({ frames, events })
  },
)

it('an animation that plays backwards emits the event of a frame only when it leaves this frame', () => {
  const reached: string[] = []
  const { frames } = play({}, [20, 40, 40], timeline => {
    timeline.goToAndPlay(10, true).setDirection(-1)
    for (const frame of [9, 10]) timeline.on(`@${frame}`, () => reached.push(`@${frame}`))
  })
  expect(frames).toEqual([9.8, 9.4, 9])
  expect(reached).toEqual(['@10'])
})

it('an animation that has ended plays again only if the caller chooses a range of frames to play', () => {
  const { timeline, events, frames } = play({ segments: { middle: [4, 6] } }, tenth(3))
  frames.length = 0
  timeline.goToAndPlay(2, true).update(400)
  expect([frames, events]).toEqual([[], ['complete']])
  expect(timeline.playSegment('nowhere')).toBeUndefined()
  timeline.playSegment('middle')?.update(100)
  expect([timeline.frame, timeline.isRunning]).toEqual([5, true])
  timeline.playSegment([7, Number.NaN])?.update(100)
  expect(timeline.frame).toBe(8)
})

it('if an animation is stopped during its initial wait, `play` first waits for the remaining time', () => {
  const { timeline, frames, events } = play({ infinite: true, wait: 500 }, [400])
  expect(timeline.goToAndStop(1000).frame).toBe(10)
  timeline.update(1000)
  timeline.play().update(100)
  timeline.update(100)
  expect([frames, events]).toEqual([[0, 10, 10, 1], ['loop']])
})
