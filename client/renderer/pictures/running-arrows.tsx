import { type Motions, useMotions } from './animated.ts'

const slide = (by: number): Keyframe[] => [
  { transform: `translateY(${by}px)`, opacity: 0 },
  { transform: 'none', opacity: 1, offset: 0.3 },
  { transform: 'none', opacity: 1, offset: 0.8 },
  { transform: `translateY(${-by}px)`, opacity: 0 },
]
const timing = { duration: 1600, easing: 'ease-in-out' }
const MOTIONS: Motions = {
  up: { frames: slide(4), timing },
  // The second arrow starts half a movement later, so that one of the two is always visible.
  down: { frames: slide(-4), timing: { ...timing, delay: -800 } },
  turn: {
    frames: [{ transform: 'rotate(0)' }, { transform: 'rotate(360deg)' }],
    timing: { duration: 2000 },
  },
}

/**
 * The time between two frames of the animation. Fewer frames give the computer less to do, and each frame still moves
 * the arrows by only about a pixel.
 */
const STEP_MS = 80

interface RunningArrowsProps {
  readonly kind: 'transfer' | (string & {})
}

/** Moving arrows, which replace the icon of a section while tasks are running there. */
export function RunningArrows({ kind }: RunningArrowsProps) {
  const picture = useMotions<SVGSVGElement>(MOTIONS, true, STEP_MS)
  return (
    <svg
      ref={picture}
      className="running-arrows"
      aria-hidden="true"
      viewBox="0 0 16 16"
      width="16"
      height="16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.3"
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {kind === 'transfer' ? (
        <>
          <path className="up" d="M5 13V3M2.5 5.5 5 3l2.5 2.5" />
          <path className="down" d="M11 3v10M8.5 10.5 11 13l2.5-2.5" />
        </>
      ) : (
        <>
          <path
            className="turn"
            style={{ transformOrigin: 'center' }}
            d="M13.6 8a5.6 5.6 0 1 1-1.7-4M13.6 2.2v2.6H11"
          />
          <path d="M8 5.4V8l1.7 1.2" />
        </>
      )}
    </svg>
  )
}
