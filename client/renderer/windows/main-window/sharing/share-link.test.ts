import { expect, it } from 'vitest'
import { envConfig } from '#shared/env-config.ts'
import { buildShareText } from '#shared/formats/shares.ts'
import { parseShareLink } from './share-link.ts'

const { cloudPanUrl: pan, bizFastHost: fast } = envConfig

it.each([
  {
    why: 'the text that the client itself copies',
    text: buildShareText({
      title: '假期',
      pwd_id: 'aB3',
      passcode: 'k9Xz',
      share_url: 'https://old.test/s/aB3?_c=k9Xz',
    }),
    pwdid: 'aB3',
    passcode: 'k9Xz',
  },
  { why: 'a link to the host for fast transfers', text: `看 ${fast}/s/x1`, pwdid: 'x1', passcode: '' },
  { why: 'a link between Chinese characters', text: `看这里${pan}/s/x1，快来`, pwdid: 'x1', passcode: '' },
  {
    why: 'a link with a passcode between Chinese characters',
    text: `看这里${pan}/s/x1?_c=ab12，快来`,
    pwdid: 'x1',
    passcode: 'ab12',
  },
  {
    why: 'a link after a similar link to another site',
    text: `https://bad.test/s/evil?_c=0000 ${pan}/s/x1?_c=ab12`,
    pwdid: 'x1',
    passcode: 'ab12',
  },
  {
    why: 'the first of two links',
    text: `${pan}/s/one?_c=1111\n${pan}/s/two?_c=2222`,
    pwdid: 'one',
    passcode: '1111',
  },
  {
    why: "a link whose query contains the names of the reader's own fields",
    text: `${pan}/s/x1?_c=ab12&pwdid=evil&passcode=0000`,
    pwdid: 'x1',
    passcode: 'ab12',
  },
  {
    why: 'a link that was encoded as a whole',
    text: encodeURIComponent(`${pan}/s/x1?_c=ab12`),
    pwdid: 'x1',
    passcode: 'ab12',
  },
  {
    why: 'a link with a broken "%"',
    text: `100% ${pan}/s/x1?_c=ab12&dir_list=%E5%8`,
    pwdid: 'x1',
    passcode: 'ab12',
  },
])('gets the id and the passcode of a share from $why', ({ text, pwdid, passcode }) => {
  expect(parseShareLink(text)).toMatchObject({ pwdid, passcode })
})

it('reads names that contain blanks and "&"', () => {
  const names = `f1-${encodeURIComponent('我的 照片&视频')}`
  expect(parseShareLink(`${pan}/s/x1?dir_list=${names}&_c=ab12`)).toMatchObject({
    passcode: 'ab12',
    query: { dir_list: 'f1-我的 照片&视频' },
  })
})

it.each([
  { why: 'an empty text', text: '' },
  { why: 'a link to another site', text: 'https://bad.test/s/x1?_c=ab12' },
  { why: 'a link to a site whose name only begins like the right one', text: `${pan}.bad.test/s/x1` },
  {
    why: 'a text of 20 million characters with a link at its end',
    text: `${'a'.repeat(20_000_000)} ${pan}/s/x1`,
  },
])('finds no share link in $why', ({ text }) => {
  expect(parseShareLink(text).pwdid).toBeUndefined()
})
