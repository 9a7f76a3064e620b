import { expect, it } from 'vitest'
import { stepAside } from './step-aside.ts'

const workArea = { x: 100, y: 0, width: 1000, height: 800 }

it.each([
  { why: 'one step down', taken: [{ x: 200, y: 100 }], at: { x: 232, y: 132, width: 600, height: 500 } },
  {
    why: 'two steps down when the first step is taken',
    taken: [200, 232].map(x => ({ x, y: x - 100 })),
    at: { x: 264, y: 164, width: 600, height: 500 },
  },
  {
    why: 'one step up when there is no room below',
    taken: [{ x: 500, y: 300 }],
    at: { x: 468, y: 268, width: 600, height: 500 },
  },
  {
    why: 'smaller when the screen has no room for its size',
    taken: [{ x: 100, y: 0 }],
    wanted: { width: 1200, height: 768 },
    at: { x: 132, y: 32, width: 968, height: 768 },
  },
])('places a new window beside the others: $why', ({ taken, at, wanted = { width: 600, height: 500 } }) => {
  expect(stepAside(taken, wanted, workArea)).toEqual(at)
})
