import { expect, it } from 'vitest'
import { decodePicture, encodePicture } from './pictures-codec.ts'

const SIDE = 30_000

function png(): Buffer<ArrayBuffer> {
  const head = Buffer.alloc(40)
  head.write('\x89PNG\r\n\x1a\n', 'latin1')
  head.writeUInt32BE(SIDE, 16)
  head.writeUInt32BE(SIDE, 20)
  return head
}

/**
 * Returns a JPEG picture of 16 × 16 pixels that claims to have `side` × `side` pixels. Before this claim, the file
 * contains some bytes without a meaning.
 */
async function jpeg(side: number): Promise<Buffer<ArrayBuffer>> {
  const data = new Uint8ClampedArray(16 * 16 * 4).fill(200)
  const whole = await encodePicture({ data, width: 16, height: 16 }, 80)
  const frame = whole.indexOf(Buffer.from([0xff, 0xc0]))
  whole.writeUInt16BE(side, frame + 5)
  whole.writeUInt16BE(side, frame + 7)
  return Buffer.concat([whole.subarray(0, frame), Buffer.from([0, 0xff, 0, 0xff]), whole.subarray(frame)])
}

/** A photo from a phone that was held upright: 96 × 64 pixels, red beside blue. It has to be turned to the left. */
const HEIC = Buffer.from(
  'AAAAHGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZgAAAUxtZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAA' +
    'AA5waXRtAAAAAAABAAAAImlsb2MAAAAAREAAAQABAAAAAAFwAAEAAAAAAAAAJwAAACNpaW5mAAAAAAABAAAAFWluZmUCAAAAAAEA' +
    'AGh2YzEAAAAAzGlwcnAAAACtaXBjbwAAAHhodmNDAQNwAAAAAAAAAAAAHvAA/P34+AAADwMgAAEAGEABDAH//wNwAAADAJAAAAMA' +
    'AAMAHroCQCEAAQArQgEBA3AAAAMAkAAAAwAAAwAeoDCBBZbqSSmubgQEDAgAAAMACAAAAwAIQCIAAQAHRAHBcrAiQAAAABRpc3Bl' +
    'AAAAAAAAAGAAAABAAAAAEHBpeGkAAAAAAwgICAAAAAlpcm90AQAAABdpcG1hAAAAAAAAAAEAAQSBAoOEAAAAL21kYXQAAAAjKAGv' +
    'GYD3fIU3//VGH/Zkr/juC7T//aKHem7H99IoAex0r/4=',
  'base64',
)

function heic(side: number): Buffer<ArrayBuffer> {
  const bytes = Buffer.from(HEIC)
  const size = bytes.indexOf('ispe') + 8
  bytes.writeUInt32BE(side, size)
  bytes.writeUInt32BE(side, size + 4)
  return bytes
}

it('rotates a photo from a phone so that it is upright', async () => {
  const { width, height, data } = (await decodePicture(HEIC))!
  expect([width, height]).toEqual([64, 96])
  const [top, bottom] = [data.subarray(0, 3), data.subarray(-4, -1)].map(([red, , blue]) => red! > blue!)
  expect([top, bottom]).toEqual([false, true])
})

it('refuses a picture that claims to be larger than any camera can take', async () => {
  for (const bytes of [png(), await jpeg(SIDE), heic(SIDE)]) {
    await expect(decodePicture(bytes)).rejects.toThrow('too large')
  }
  expect((await decodePicture(await jpeg(16)))?.width).toBe(16)
})
