/** Widths and heights as the client shows them, and the colour of each. */
export const SCENES: Readonly<Record<string, [width: number, height: number, hue: number]>> = {
  modal: [560, 360, 222],
  notice: [368, 236, 205],
  card: [128, 102, 265],
  guide: [300, 160, 212],
  receive: [480, 292, 35],
  'new-version': [720, 360, 222],
  'new-feature': [500, 300, 250],
}

const CLOUD = 'M-58 34a30 30 0 0 1 4-60 44 44 0 0 1 84-8 36 36 0 0 1 24 68z'

/** A cloud with files around it, to the right: texts lie on the left. */
export function scene(width: number, height: number, hue: number): string {
  const size = height / 200
  const [x, y] = [width - Math.min(width / 2, height * 0.62), height * 0.54]
  const sheet = (dx: number, dy: number, turn: number, colour: string) =>
    `<g transform="translate(${dx} ${dy}) rotate(${turn})"><rect x="-17" y="-21" width="34" height="42" rx="6" fill="${colour}"/><path d="M-8 -7H8M-8 2H8M-8 11H2" stroke="#fff" stroke-opacity=".85" stroke-width="3.5" stroke-linecap="round"/></g>`
  return svg(
    width,
    height,
    `<defs>
      <linearGradient id="sky" x1="0" y1="0" x2="1" y2="1"><stop stop-color="hsl(${hue} 100% 97%)"/><stop offset="1" stop-color="hsl(${hue} 92% 87%)"/></linearGradient>
      <linearGradient id="cloud" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#fff"/><stop offset="1" stop-color="hsl(${hue} 90% 91%)"/></linearGradient>
    </defs>
    <rect width="${width}" height="${height}" fill="url(#sky)"/>
    <circle cx="${width}" cy="0" r="${height * 0.7}" fill="#fff" opacity=".35"/>
    <circle cx="${x}" cy="${height * 1.25}" r="${height * 0.72}" fill="hsl(${hue} 85% 80%)" opacity=".35"/>
    <g transform="translate(${x} ${y}) scale(${size})">
      ${sheet(-52, -44, -14, `hsl(${hue + 40} 80% 68%)`)}
      ${sheet(50, -50, 12, `hsl(${hue - 30} 85% 66%)`)}
      ${sheet(2, -62, 2, `hsl(${hue} 90% 64%)`)}
      <path d="${CLOUD}" fill="hsl(${hue} 70% 55%)" opacity=".16" transform="translate(0 12)"/>
      <path d="${CLOUD}" fill="url(#cloud)"/>
      <path d="M0 20V-8M-12 4L0 -9L12 4" fill="none" stroke="hsl(${hue} 88% 60%)" stroke-width="8" stroke-linecap="round" stroke-linejoin="round"/>
    </g>`,
  )
}

/** Strokes in a field of 24 × 24. */
export const ICONS: Readonly<Record<string, string>> = {
  speed: 'M13 3L5 13.500H11.500L10.500 21L19 10H12.500Z',
  space: 'M7 18a4.500 4.500 0 0 1 .5-9A6 6 0 0 1 19 10.500A3.800 3.800 0 0 1 17.500 18Z',
  play: 'M8 5.500V18.500L18.500 12Z',
  offline: 'M12 4V15M7.500 10.500L12 15L16.500 10.500M5 20H19',
  save: 'M6 4H18V20L12 15.500L6 20Z',
}

export function icon(path: string): string {
  return svg(
    40,
    40,
    `<rect width="40" height="40" rx="12" fill="#e6edff"/><path transform="translate(8 8)" d="${path}" fill="none" stroke="#3a6bff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>`,
  )
}

export const AVATARS = 8

export function avatar(number: number): string {
  const hue = (number * 137) % 360
  return svg(
    36,
    36,
    `<rect width="36" height="36" fill="hsl(${hue} 75% 86%)"/><circle cx="18" cy="14.500" r="6.500" fill="hsl(${hue} 60% 58%)"/><path d="M4 38a14 14 0 0 1 28 0Z" fill="hsl(${hue} 60% 58%)"/>`,
  )
}

function svg(width: number, height: number, content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content}</svg>`
}
