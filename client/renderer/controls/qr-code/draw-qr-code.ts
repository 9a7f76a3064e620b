import { encode } from 'uqr'

interface QrCodeOptions {
  /**
   * True if something covers the middle of the QR code. The code can then be read with up to 30 % of it hidden, instead
   * of 7 %.
   */
  covered?: boolean
}

/**
 * Draws the QR code with an empty edge that is three of its squares wide. Each square covers whole pixels of the
 * screen.
 */
export function drawQrCode(
  canvas: HTMLCanvasElement,
  content: string,
  width: number,
  { covered = false }: QrCodeOptions = {},
): void {
  const { data, size } = encode(content, { border: 3, ecc: covered ? 'H' : 'L' })
  const pixels = Math.round(width * devicePixelRatio)
  canvas.width = canvas.height = pixels
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, pixels, pixels)
  pen.fillStyle = '#12161a'
  const edge = (module: number) => Math.round((module * pixels) / size)
  data.forEach((row, y) => {
    row.forEach((dark, x) => {
      if (dark) pen.fillRect(edge(x), edge(y), edge(x + 1) - edge(x), edge(y + 1) - edge(y))
    })
  })
}
