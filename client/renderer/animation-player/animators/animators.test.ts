import { expect, it } from 'vitest'
import { type Animator, KeyframeAnimator, TweenAnimator, type TweenOptions } from './animator.ts'
import { QueueAnimator } from './queue-animator.ts'
import { Tween } from './tween.ts'

const { Linear } = Tween.Ease

/**
 * Advances the animation step by step. `steps` contains the length of each step in ms. Returns the x position of the
 * element after each step, and the number of "complete" events.
 */
function run(animator: Animator, element: { readonly x: number }, steps: readonly number[]) {
  let ends = 0
  animator.on('complete', () => ends++)
  const places = steps.map(ms => {
    animator.update(ms)
    return Math.round(element.x)
  })
  return { places, ends }
}

it.each([
  ['once', {}, [40, 80, 100, 100], 1],
  ['three times', { repeats: 2 }, [40, 80, 20, 60, 0, 40, 80, 100, 100], 1],
  ['there and back', { repeats: 1, alternate: true }, [40, 80, 80, 40, 0], 1],
  [
    'after a wait, with a pause before each pass',
    { wait: 30, delay: 40, repeats: 1 },
    [0, 0, 40, 80, 20, 20, 60],
    0,
  ],
  ['twice as fast, without end', { timeScale: 2, infinite: true }, [80, 60, 40, 20], 0],
  ['once, and is kept after its end', { resident: true }, [40, 80, 100, 100], 2],
] satisfies [string, Partial<TweenOptions>, number[], number][])('moves %s', (_, options, places, ends) => {
  const element = { x: 0 }
  const tween = new TweenAnimator({
    element,
    to: { x: 100, missing: 5 },
    duration: 100,
    ease: Linear,
    ...options,
  })
  expect(run(tween, element, Array(places.length).fill(40))).toEqual({ places, ends })
  expect(element).toEqual({ x: places.at(-1) })
})

it('a pause does not stop the start delay of an animation, and stop() moves the element to its target', () => {
  const element = { x: 0 }
  const tween = new TweenAnimator({
    element,
    to: { x: 100 },
    duration: 100,
    ease: Linear,
    wait: 50,
    repeats: 9,
  })
  expect(run(tween.pause(), element, [50, 40]).places).toEqual([0, 0])
  expect(run(tween.resume(), element, [40]).places).toEqual([40])
  expect(run(tween.stop(), element, [0]).places).toEqual([100])
  expect(tween.living).toBe(false)
  const back = new TweenAnimator({
    element,
    to: { x: 100 },
    from: { x: 0 },
    duration: 100,
    ease: Linear,
    repeats: 9,
    alternate: true,
  })
  expect(run(back, element, [130]).places).toEqual([70])
  expect(run(back.stop(), element, [10])).toEqual({ places: [100], ends: 1 })
})

it('starts each movement in a queue at the exact time when the movement before it ends, even between two frames', () => {
  const element = { x: 0, y: 0 }
  const queue = new QueueAnimator({ element, repeats: 1 })
    .then({ to: { x: 100 }, from: { x: 0 }, duration: 100, ease: Linear })
    .then({ duration: 50 })
    .then({ to: { x: 0 }, from: { x: 100 }, duration: 100, ease: Linear })
  expect(run(queue, element, Array(13).fill(40))).toEqual({
    places: [40, 80, 100, 100, 50, 10, 0, 70, 100, 100, 60, 20, 0],
    ends: 1,
  })
})

it('moves, turns and fades an element as an animation file describes it, but does not change the properties that the caller excludes', () => {
  const element = { x: 7, y: 7, rotation: 0, alpha: 1, pivot: { x: 0, y: 0 }, scale: { x: 1, y: 1 } }
  const position = [
    { t: 10, s: [0, 0] },
    { t: 20, s: [100, 50] },
  ]
  const keyframes = {
    ip: 10,
    op: 20,
    ks: { p: { k: position }, s: { k: [200, 300] }, r: { k: 180 }, o: { k: 50 }, a: { k: [1, 2] } },
  }
  const animator = new KeyframeAnimator({ element, keyframes, frameRate: 10, ignoreProps: ['y', 'scaleX'] })
  animator.update(500)
  expect(element).toEqual({
    x: 50,
    y: 7,
    rotation: Math.PI,
    alpha: 0.5,
    pivot: { x: 1, y: 2 },
    scale: { x: 1, y: 3 },
  })
})
