import { type Motions, useMotions } from './animated.ts'

const floating = (by: number): Keyframe[] => [
  { transform: 'none' },
  { transform: `translateY(${by}px)` },
  { transform: 'none' },
]
const MOTIONS: Motions = {
  phone: { frames: floating(-4), timing: { duration: 4000, easing: 'ease-in-out' } },
  card: { frames: floating(7), timing: { duration: 3200, easing: 'ease-in-out' } },
  photo: { frames: floating(-8), timing: { duration: 3600, easing: 'ease-in-out' } },
  bar: {
    frames: [{ transform: 'scaleX(0.15)' }, { transform: 'scaleX(1)' }, { transform: 'scaleX(1)' }],
    timing: { duration: 2600, easing: 'ease-out' },
  },
}

/** An animated drawing of a phone that sends its files into the cloud. */
export function PhoneScene({ playing }: { playing: boolean }) {
  const picture = useMotions<SVGSVGElement>(MOTIONS, playing)
  return (
    <svg ref={picture} aria-hidden="true" viewBox="0 0 180 200" width="180" height="200">
      <circle cx="90" cy="104" r="76" fill="#fff" opacity="0.35" />
      <circle cx="90" cy="104" r="54" fill="#fff" opacity="0.4" />
      <g className="phone">
        <rect x="58" y="38" width="64" height="128" rx="12" fill="#12161a" />
        <rect x="62" y="42" width="56" height="120" rx="9" fill="#fff" />
        <path d="M79 92a9 9 0 0 1-1.5-17.9 12 12 0 0 1 23-1.2A9.8 9.8 0 0 1 101 92z" fill="#2696ff" />
        <path
          d="m85.5 80 4.5 4.5 4.5-4.5M90 73v11"
          fill="none"
          stroke="#fff"
          strokeWidth="2.4"
          strokeLinecap="round"
          strokeLinejoin="round"
        />
        <rect x="72" y="106" width="36" height="5" rx="2.5" fill="#e0e5e8" />
        <rect
          className="bar"
          x="72"
          y="106"
          width="36"
          height="5"
          rx="2.5"
          fill="#2696ff"
          style={{ transformOrigin: '72px 0' }}
        />
        <rect x="72" y="120" width="24" height="4" rx="2" fill="#e0e5e8" />
        <rect x="72" y="130" width="30" height="4" rx="2" fill="#e0e5e8" />
      </g>
      <g className="card">
        <rect x="24" y="70" width="44" height="36" rx="8" fill="#fff" />
        <path
          d="M33 82a2 2 0 0 1 2-2h7l3 3h11a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H35a2 2 0 0 1-2-2z"
          fill="#ffc033"
        />
      </g>
      <g className="photo">
        <rect x="110" y="112" width="46" height="38" rx="8" fill="#fff" />
        <rect x="117" y="119" width="32" height="24" rx="4" fill="#8ed8c6" />
        <path d="m119 141 9-10 6 6 5-5 8 9z" fill="#2fae8f" />
        <circle cx="141" cy="126" r="3" fill="#fff" />
      </g>
    </svg>
  )
}
