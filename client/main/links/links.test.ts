import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { linkAmong, parseLink } from './deeplink.ts'
import { DeeplinkHandler } from './deeplink-handler.ts'
import { NivoltLinkCache } from './nivolt-link-cache.ts'

const scheme = 'vemloclouddrive://'

it.each([
  { url: `${scheme}web_download/?a=1`, link: { action: 'web_download', payload: { a: '1' } } },
  { url: `${scheme}open`, link: { action: 'open', payload: {} } },
  {
    url: `${scheme}save?k=a=b&k2=&=v&name=%E7%BD%91%20%E7%9B%98&k3=1&k3=2?k4=3`,
    link: { action: 'save', payload: { k: 'a', name: '网 盘', k3: '2' } },
  },
  { url: `${scheme}save?name=%E7%BD`, link: null },
  { url: 'https://a.test/?vemloclouddrive://open', link: null },
  { url: '', link: null },
])('reads the link "$url"', ({ url, link }) => {
  expect(parseLink(url)).toEqual(link)
})

it('finds the first link in the command line, and removes the slash that Windows has added to the link', () => {
  const argv = ['client', '--flag', `${scheme}save/?a=1`, `${scheme}other`]
  expect(linkAmong(argv, 'linux')).toBe(`${scheme}save/?a=1`)
  expect(linkAmong(argv, 'win32')).toBe(`${scheme}save?a=1`)
  expect(linkAmong(['client'])).toBeUndefined()
})

it('sends each new link to the windows, and keeps the latest valid one', () => {
  const sent: unknown[] = []
  const handler = new DeeplinkHandler({ broadcast: (_channel, payload) => sent.push(payload) })
  const longest = `${scheme}save?a=`.padEnd(2048, 'x')
  handler.parseArgvAndBroadcast(['client', longest])
  handler.parseUrlAndBroadcast(`${longest}x`)
  handler.parseArgvAndBroadcast(['client', 'https://a.test/'])
  expect(sent).toEqual([
    { action: 'save', payload: { a: expect.any(String) }, raw: longest, tm: expect.any(Number) },
  ])
  expect(handler.latest).toBe(sent[0])
  handler.clearInfo()
  expect(handler.latest).toBeUndefined()
})

describe('sending analytics to the host given in a scanned QR code', () => {
  const domain = 'log.vemlo.example'
  const link = (domain: string, expired: number | string) =>
    `${scheme}nivolt?nivolt_qr_session_code=s1&tarvek_domain=${domain}&tarvek_expired=${expired}`
  const stored = new Map<string, unknown>()
  const open = () =>
    new NivoltLinkCache({
      store: {
        get: key => stored.get(key),
        set: (key, value) => void stored.set(key, value),
        delete: key => void stored.delete(key),
      },
      domains: [domain],
    })
  beforeEach(() => {
    stored.clear()
    vi.useFakeTimers({ now: 1_000_000, toFake: ['Date'] })
  })
  afterEach(() => void vi.useRealTimers())

  it('remembers the host from a link until the link expires, even after a restart', () => {
    open().init(['client', link(domain, 1_000_500)])
    const next = open()
    next.init(['client'])
    const data = { nivolt_qr_session_code: 's1', tarvek_domain: domain, tarvek_expired: 1_000_500 }
    expect(next.getData()).toEqual(data)
    vi.setSystemTime(1_000_501)
    expect(next.getData()).toBeUndefined()
    const late = open()
    late.init(['client'])
    expect(late.getData()).toBeUndefined()
    expect(stored.size).toBe(0)
  })

  it.each([
    { why: 'leads to a host that is not on the list', url: link('evil.test', 1_000_500) },
    { why: 'has expired', url: link(domain, 999_999) },
    { why: 'has no expiry time', url: link(domain, 'soon') },
    { why: 'has another action', url: link(domain, 1_000_500).replace('nivolt?', 'save?') },
  ])('ignores the link in a QR code if it $why', ({ url }) => {
    const cache = open()
    cache.parse(url)
    expect(cache.getData()).toBeUndefined()
    expect(stored.size).toBe(0)
  })
})
