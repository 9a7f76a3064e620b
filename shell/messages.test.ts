import { expect, it } from 'vitest'
import { decode, ROOM, Serialized, serialize, serializeAround } from './messages.ts'

const toBytes = (text: string) => new TextEncoder().encode(text)
const readAll = (text: string | Uint8Array) =>
  decode(typeof text === 'string' ? text : new TextDecoder().decode(text))

it.each([
  { inner: [{ name: '照片' }], note: 'plain' },
  { inner: undefined, note: 'plain' },
  { inner: [1], note: new Date(5) },
  { inner: new Date(7), note: undefined },
])('puts the already serialized $inner into a record, together with $note', ({ inner, note }) => {
  const text = serialize(inner).text as string
  const roomy = text[0] + ROOM + text.slice(1) + ROOM
  for (const form of [text, toBytes(text), toBytes(roomy)]) {
    const whole = serializeAround(new Serialized(form), data => [null, { data, note }])
    expect(readAll(whole.text)).toEqual([null, { data: inner, note }])
  }
})

it('does not copy a serialized value if there is room around it for the rest of the message', () => {
  const bytes = toBytes(`=${ROOM}[1]${ROOM}`)
  const { text } = serializeAround(new Serialized(bytes), data => ({ data }))
  expect((text as Uint8Array).buffer).toBe(bytes.buffer)
})
