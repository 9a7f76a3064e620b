import { closeSync, openSync, readSync } from 'node:fs'
import { beat } from '../../pulse.ts'
import { diskOf, READ_AT_ONCE } from './local-file.ts'

const HEAD_BYTES = 65_535
const DATE_TIME_ORIGINAL = 36_867
const CREATE_DATE = 36_868
const EXIF_FOLDER = 0x8769
const TEXT = 2
// Cameras store no time zone. The service's users take their photos in this time zone.
const CAMERA_ZONE_MS = 28_800_000

/** When a photo was taken, in ms since 1970. */
export function readExifShotTime(path: string): number | undefined {
  beat(diskOf(path))
  try {
    const fd = openSync(path, READ_AT_ONCE)
    try {
      const head = Buffer.alloc(HEAD_BYTES)
      return parseExifTime(findShotTime(head.subarray(0, readSync(fd, head, 0, HEAD_BYTES, 0))))
    } finally {
      closeSync(fd)
    }
  } catch (error) {
    console.log('getExifData error:', error)
    return undefined
  }
}

export function parseExifTime(text: string | undefined): number | undefined {
  const camera = /^(\d{4}):(\d\d):(\d\d) (\d\d:\d\d:\d\d)$/.exec(text ?? '')
  const time = camera
    ? Date.parse(`${camera[1]}-${camera[2]}-${camera[3]}T${camera[4]}Z`) - CAMERA_ZONE_MS
    : /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d[+-]\d\d:\d\d$/.test(text ?? '')
      ? Date.parse(text!)
      : Number.NaN
  return Number.isNaN(time) ? undefined : time
}

/** A JPEG file consists of segments. One of these segments contains the photo's tags, in the format of a TIFF file. */
function findShotTime(bytes: Buffer): string | undefined {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return undefined
  for (let at = 2; at + 10 < bytes.length && bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    if (bytes[at + 1] !== 0xe1 || bytes.toString('latin1', at + 4, at + 10) !== 'Exif\0\0') continue
    const tags = new TiffTags(bytes.subarray(at + 10))
    return tags.text(DATE_TIME_ORIGINAL) ?? tags.text(CREATE_DATE)
  }
  return undefined
}

class TiffTags {
  private readonly bytes: Buffer
  private readonly little: boolean
  private readonly entries = new Map<number, { type: number; count: number; at: number }>()

  constructor(bytes: Buffer) {
    this.bytes = bytes
    this.little = bytes.toString('latin1', 0, 2) === 'II'
    this.read(this.long(4))
    const exif = this.entries.get(EXIF_FOLDER)
    if (exif) this.read(this.long(exif.at))
  }

  text(tag: number): string | undefined {
    const entry = this.entries.get(tag)
    if (entry?.type !== TEXT) return undefined
    const start = entry.count > 4 ? this.long(entry.at) : entry.at
    return this.bytes.toString('latin1', start, start + entry.count).replace(/\0.*$/s, '')
  }

  private read(folder: number): void {
    const count = this.short(folder)
    for (let index = 0; index < count; index++) {
      const at = folder + 2 + index * 12
      this.entries.set(this.short(at), { type: this.short(at + 2), count: this.long(at + 4), at: at + 8 })
    }
  }

  private short(at: number): number {
    return this.little ? this.bytes.readUInt16LE(at) : this.bytes.readUInt16BE(at)
  }

  private long(at: number): number {
    return this.little ? this.bytes.readUInt32LE(at) : this.bytes.readUInt32BE(at)
  }
}
