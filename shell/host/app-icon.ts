import { crc32, deflateSync } from 'node:zlib'

const SIZE = 512
let made: Buffer | undefined

/** The browser installs no app without an icon of at least 144 px. It is drawn here until the client brings its own. */
export function icon(): Buffer {
  if (made) return made
  const head = Buffer.alloc(13)
  head.writeUInt32BE(SIZE, 0)
  head.writeUInt32BE(SIZE, 4)
  head.set([8, 6, 0, 0, 0], 8) // 8 bits a channel, with transparency
  const rows = Buffer.alloc(SIZE * (SIZE * 4 + 1))
  for (let y = 0; y < SIZE; y++) {
    for (let x = 0; x < SIZE; x++) {
      rows.set(pixel(x, y), y * (SIZE * 4 + 1) + 1 + x * 4)
    }
  }
  const parts = [chunk('IHDR', head), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]
  made = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), ...parts])
  return made
}

/** A white cloud on a blue disc. */
function pixel(x: number, y: number): readonly number[] {
  const within = (cx: number, cy: number, r: number) => (x - cx) ** 2 + (y - cy) ** 2 <= r ** 2
  if (!within(256, 256, 250)) return [0, 0, 0, 0]
  const base = y >= 250 && y <= 340 && x >= 170 && x <= 350
  const cloud = within(170, 280, 60) || within(245, 225, 80) || within(350, 275, 65) || base
  return cloud ? [255, 255, 255, 255] : [13, 83, 255, 255]
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}
