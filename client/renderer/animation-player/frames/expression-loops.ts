import type { KeyframeData } from './lottie-data.ts'
import { euclideanModulo } from './tools.ts'

/** For a frame before or after all keyframes, returns the frame that is shown in its place. */
export type Remap = (frame: number) => number

const CALL = /loop(In|Out)\s*\(([^)]+)\)/

/**
 * An expression is a small program in an animation file. The player never runs it. It only searches the text for a call
 * that repeats the keyframes, such as `loopOut('cycle')`.
 */
export function getExpression(
  text: string | undefined,
  keyframes: readonly KeyframeData[],
): Remap | undefined {
  const [, kind, list = ''] = CALL.exec(text ?? '') ?? []
  const [mode = '', offset = '0'] = list
    .split(',')
    .map(argument => argument.trim().replace(/^(['"])(.*)\1$/, '$2'))
  const last = keyframes.length - 1
  const covered = Number.parseInt(offset, 10) || last
  const isIn = kind === 'In'
  const begin = keyframes[isIn ? 0 : Math.max(0, last - covered)]!.t
  const end = keyframes[isIn ? Math.min(last, covered) : last]!.t
  const total = end - begin
  if (!(total > 0)) return undefined
  const isOutside = (frame: number) => (isIn ? frame < begin : frame > end)
  if (mode === 'cycle') {
    return frame => {
      if (!isOutside(frame)) return frame
      return isIn ? end - euclideanModulo(begin - frame, total) : begin + euclideanModulo(frame - end, total)
    }
  }
  if (mode === 'pingpong') {
    return frame => {
      if (!isOutside(frame)) return frame
      const over = frame - end
      const way = euclideanModulo(over, total)
      return Math.floor(over / total) % 2 !== 0 ? begin + way : end - way
    }
  }
  return undefined
}
