import { Refusal } from '../core/answers.ts'

/** The target of a link. Equal targets have equal keys, even if their links are written differently. */
type Link = { kind: 'http'; key: string } | { kind: 'known'; key: string; isMagnet: boolean }

/** Refuses with 14016 if the service can't follow this kind of link, and with 25005 if the link is invalid. */
export function readLink(text: string, depth = 0): Link {
  const trimmed = text.trim()
  const scheme = /^([a-z0-9]+):/i.exec(trimmed)?.[1]?.toLowerCase()
  switch (scheme) {
    case 'http':
    case 'https':
      if (!URL.canParse(trimmed)) throw unreadable()
      return { kind: 'http', key: new URL(trimmed).href }
    case 'magnet': {
      const hash = /[?&]xt=urn:btih:([0-9a-z]+)/i.exec(trimmed)?.[1] ?? ''
      if (/^[0-9a-f]{40}$/i.test(hash)) return { kind: 'known', key: hash.toLowerCase(), isMagnet: true }
      if (/^[a-z2-7]{32}$/i.test(hash)) return { kind: 'known', key: fromBase32(hash), isMagnet: true }
      throw unreadable()
    }
    case 'ed2k': {
      const hash = /^ed2k:\/\/\|file\|[^|]+\|\d+\|([0-9a-f]{32})\|/i.exec(trimmed)?.[1]
      if (!hash) throw unreadable()
      return { kind: 'known', key: hash.toLowerCase(), isMagnet: false }
    }
    case 'thunder': {
      const inner = Buffer.from(trimmed.slice('thunder://'.length), 'base64').toString()
      const link = /^AA(.+)ZZ$/s.exec(inner)?.[1]
      if (!link || depth > 2) throw unreadable()
      return readLink(link, depth + 1)
    }
    default:
      throw new Refusal(14016, 'links of this kind are not supported')
  }
}

function unreadable(): Refusal {
  return new Refusal(25005, 'the link can not be read')
}

function fromBase32(text: string): string {
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
  const bits = Array.from(text.toUpperCase(), letter => letters.indexOf(letter).toString(2).padStart(5, '0'))
  return BigInt(`0b${bits.join('')}`)
    .toString(16)
    .padStart(40, '0')
}
