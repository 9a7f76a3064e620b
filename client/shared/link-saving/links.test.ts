import { expect, it } from 'vitest'
import { findCopiedLinks, getLinkFileName, getLinkTitle, splitLinks, withoutQuery } from './links.ts'

const MAGNET = 'magnet:?xt=urn:btih:0123456789abcdef0123456789abcdef01234567'
const thunder = (link: string) => `thunder://${btoa(`AA${link}ZZ`)}`

it.each([
  { why: 'a web address', link: 'https://a.test/films/%E6%B9%96.mp4?sign=1#t', name: '湖.mp4' },
  { why: 'an address with its scheme in capitals', link: 'FTP://a.test/b.zip', name: 'b.zip' },
  { why: 'an address with a broken percent sign', link: 'http://a.test/100%.zip', name: '100%.zip' },
  { why: 'an address without a path', link: 'http://a.test', name: '' },
  { why: 'a wrapped link', link: thunder('http://a.test/b.mp4'), name: 'b.mp4' },
  {
    why: 'a wrapped link with GBK characters',
    link: `thunder://${btoa('AAftp://a.test/\xba\xfe.mp4ZZ')}`,
    name: '湖.mp4',
  },
  { why: "a wrapped link that isn't base64", link: 'thunder://%%%', name: '' },
  { why: 'a magnet link with a name', link: `${MAGNET}&dn=%E6%B9%96+2024`, name: '湖 2024' },
  { why: 'a magnet link without a name', link: MAGNET, name: '' },
  {
    why: 'an ed2k link',
    link: 'ed2k://|file|my%20film.avi|12|0123456789ABCDEF0123456789ABCDEF|/',
    name: 'my film.avi',
  },
  { why: 'a link with an unknown scheme', link: 'constructor:a/b.zip', name: '' },
])('the file name in $why is "$name"', ({ link, name }) => {
  expect(getLinkFileName(link)).toBe(name)
})

it('finds no file name in a link that was encoded 20 times as a thunder link', () => {
  let link = 'http://a.test/b.mp4'
  for (let depth = 0; depth < 20; depth++) link = thunder(link)
  expect(getLinkFileName(link)).toBe('')
})

it.each([
  { link: 'https://a.test/films/%E6%B9%96/1.mp4?x=/y', title: 'films_湖_1.mp4' },
  { link: 'https://a.test/..%2F..%2Fetc%2Fpasswd', title: '.._.._etc_passwd' },
  { link: 'https://a.test/', title: 'a.test' },
  { link: `https://a.test/${'a'.repeat(60)}/b/${'c'.repeat(60)}.zip`, title: `b_${'c'.repeat(60)}.zip` },
  { link: `https://a.test/first/${'c'.repeat(200)}.zip`, title: `${'c'.repeat(200)}.zip` },
  { link: `https://a.test/${'😀'.repeat(9000)}.mp4`, title: `${'😀'.repeat(246)}.mp4` },
])('gives a web link the title $title', ({ link, title }) => {
  expect(getLinkTitle(link)).toBe(title)
})

it.each([
  { why: 'with blanks and line breaks between links', text: ' a:1\r\n\ta:2  a:1 ', links: ['a:1', 'a:2'] },
  { why: 'with brackets around a link', text: '(https://a.test/b.zip)', links: ['https://a.test/b.zip'] },
  { why: 'with brackets within a link', text: 'https://a.test/b(1).zip', links: ['https://a.test/b(1).zip'] },
  {
    why: 'with brackets around and within a link',
    text: '看(https://a.test/b(1).zip)',
    links: ['看', 'https://a.test/b(1).zip'],
  },
  { why: 'with brackets around several words', text: '( 看 a:1)a:2', links: ['看', 'a:1', 'a:2'] },
  { why: 'with a closing bracket that was never opened', text: 'a:1) )', links: ['a:1)'] },
])('finds the links and words in a text $why', ({ text, links }) => {
  expect(splitLinks(text)).toEqual(links)
})

it('splits a text with 400,000 "%" and 400,000 "(" within five seconds', () => {
  const text = `${'%'.repeat(400_000)}a:${'('.repeat(400_000)}`
  const start = performance.now()
  expect(splitLinks(text)).toHaveLength(1)
  expect(performance.now() - start).toBeLessThan(5000)
})

it.each([
  {
    why: 'finds a film in brackets and the magnet link after it',
    text: `片子(https://a.test/b.mp4)${MAGNET}`,
    links: ['https://a.test/b.mp4', MAGNET],
  },
  { why: 'finds no links to web pages', text: 'https://a.test/b.html https://a.test/', links: [] },
  {
    why: 'finds a film with its extension in capitals',
    text: 'https://a.test/B.MP4?a#b',
    links: ['https://a.test/B.MP4?a#b'],
  },
  { why: 'finds a magnet link inside another link', text: `https://a.test/?u=${MAGNET}`, links: [MAGNET] },
  {
    why: 'finds at most five links',
    text: [1, 2, 3, 4, 5, 6, 7].map(part => `${MAGNET}${part}`).join('\n'),
    links: [1, 2, 3, 4, 5].map(part => `${MAGNET}${part}`),
  },
])('looking for links in a copied text: $why', ({ text, links }) => {
  expect(findCopiedLinks(text)).toEqual(links)
})

it('removes query and fragment from a web address, but leaves a magnet link whole', () => {
  expect(withoutQuery('https://a.test/b?token=secret')).toBe('https://a.test/b')
  expect(withoutQuery('https://a.test/b#token')).toBe('https://a.test/b')
  expect(withoutQuery(MAGNET)).toBe(MAGNET)
})
