import { expect, it } from 'vitest'
import { ontoScreen } from './onto-screen.ts'

const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
const screen = { bounds, workArea: { ...bounds, height: 1040 } }

it.each([
  { what: 'a part of which is on the screen', at: { x: 1800, y: -300 }, shown: { x: 1800, y: -300 } },
  { what: 'on a screen that is gone', at: { x: 2300, y: 500 }, shown: { x: 1120, y: 440 } },
  {
    what: 'of which only the invisible edge is on the screen',
    at: { x: 1916, y: 50 },
    shown: { x: 1120, y: 50 },
  },
  { what: 'that is larger than the screen', at: { x: -3000, y: 9 }, width: 2500, shown: { x: 0, y: 9 } },
])('a window $what appears where the user sees it', ({ at, width = 800, shown }) => {
  const size = { width, height: 600 }
  expect(ontoScreen([screen], { ...at, ...size })).toEqual({ ...shown, ...size })
})
