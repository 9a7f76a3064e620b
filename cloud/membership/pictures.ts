type Scene = [width: number, height: number, hue: number, words?: string]

/** The size, colour and text of each picture. The sizes are those in which the client shows the pictures. */
export const SCENES: Readonly<Record<string, Scene>> = {
  modal: [560, 360, 222],
  notice: [368, 236, 205],
  card: [128, 102, 265],
  guide: [300, 160, 212],
  receive: [480, 292, 35, '备份奖励已到账'],
  'new-version': [720, 360, 222],
  'new-feature': [500, 300, 250],
}

const CLOUD = 'M-58 34a30 30 0 0 1 4-60 44 44 0 0 1 84-8 36 36 0 0 1 24 68z'

/**
 * Draws a cloud with files around it on the right side of a picture. The left side shows `words`, or stays free for a
 * text that the client adds.
 */
export function scene(...[width, height, hue, words = '']: Scene): string {
  const size = height / (words ? 330 : 250)
  const [x, y] = [width - height / 2, height * (words ? 0.4 : 0.6)]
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
    </g>
    <text x="40" y="${y}" font-family="sans-serif" font-size="24" font-weight="600" fill="#222">${words}</text>`,
  )
}

/** SVG paths for a field of 24 × 24. */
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

const SKIN = ['#ffd9b8', '#f6c39c', '#e0a47a']
const HAIR = ['#2b2a33', '#5a3a2a', '#3a3f55']
const FRINGE =
  'M10.600 16.500c-1-6.500 2.600-10 7.400-10s8.400 3.500 7.400 10c-1-3.600-2.600-5-4.400-5.600-3.600 1.400-8 1-10.400 5.600Z'
const LONG =
  'M9.500 27c-1.200-4.500-.8-10 .3-13.500C11.200 8.800 14.200 6.500 18 6.500s6.800 2.300 8.200 7c1.100 3.500 1.500 9 .3 13.500Z'

/** A person from the chest up. Every second person has long hair. */
export function avatar(number: number): string {
  const hue = (number * 137) % 360
  const skin = SKIN[number % SKIN.length]
  const hair = HAIR[(number >> 1) % HAIR.length]
  return svg(
    36,
    36,
    `<rect width="36" height="36" fill="hsl(${hue} 80% 88%)"/>
    ${number % 2 ? `<path d="${LONG}" fill="${hair}"/>` : ''}
    <path d="M4.500 37c0-8 5.500-11.500 13.500-11.500S31.500 29 31.500 37Z" fill="hsl(${hue} 62% 58%)"/>
    <path d="M15 20h6v5.500a3 3 0 0 1-6 0Z" fill="${skin}"/>
    <circle cx="18" cy="16" r="7" fill="${skin}"/>
    <path d="${FRINGE}" fill="${hair}"/>
    <path d="M15.300 16.800v.1M20.700 16.800v.1M16 19.600q2 1.500 4 0" fill="none" stroke="#4a3230" stroke-width="1.300" stroke-linecap="round"/>`,
  )
}

function svg(width: number, height: number, content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content}</svg>`
}
