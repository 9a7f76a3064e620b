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

/** A small one whose head claims another size, behind bytes that mean nothing. */
async function jpeg(side: number): Promise<Buffer<ArrayBuffer>> {
  const data = new Uint8ClampedArray(16 * 16 * 4).fill(200)
  const whole = await encodePicture({ data, width: 16, height: 16 }, 80)
  const frame = whole.indexOf(Buffer.from([0xff, 0xc0]))
  whole.writeUInt16BE(side, frame + 5)
  whole.writeUInt16BE(side, frame + 7)
  return Buffer.concat([whole.subarray(0, frame), Buffer.from([0, 0xff, 0, 0xff]), whole.subarray(frame)])
}

it('decodes no picture that claims to be larger than any camera takes', async () => {
  for (const bytes of [png(), await jpeg(SIDE)]) {
    await expect(decodePicture(bytes)).rejects.toThrow('too large')
  }
  expect((await decodePicture(await jpeg(16)))?.width).toBe(16)
})
