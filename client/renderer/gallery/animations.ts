import type { LottieData } from '../animation-player/frames/lottie-data.ts'

const EASE = { i: { x: 0.5, y: 1 }, o: { x: 0.5, y: 0 } }
const still = (k: unknown) => ({ k })
const moving = (...values: readonly (readonly number[])[]) => ({
  k: values.map((s, index) => ({ t: index * 30, s, ...EASE })),
})

const disc = (x: number, y: number, size: number, color: readonly number[]) => ({
  ty: 'gr',
  it: [
    { ty: 'el', p: still([x, y]), s: still([size, size]) },
    { ty: 'fl', c: still(color), o: still(100) },
  ],
})
const bar = (width: number, height: number, color: readonly number[]) => ({
  ty: 'gr',
  it: [
    { ty: 'rc', p: still([0, height / 2]), s: still([width, height]), r: still(width / 2) },
    { ty: 'fl', c: still(color), o: still(100) },
  ],
})
const shapes = (ks: object, items: readonly object[]) => ({ ty: 4, ip: 0, op: 60, ks, shapes: items })
const animation = (...layers: readonly object[]) =>
  ({ w: 120, h: 120, fr: 30, ip: 0, op: 60, layers }) as unknown as LottieData

const BLUE = [0.15, 0.59, 1]
const INK = [0.07, 0.09, 0.1]
const GOLD = [0.81, 0.62, 0.44]

/** Small animations for the gallery of controls, each two seconds long. */
export const ANIMATIONS: Readonly<Record<string, LottieData>> = {
  小球: animation(
    shapes({ p: moving([60, 24], [60, 84], [60, 24]), s: moving([100, 100], [124, 76], [100, 100]) }, [
      disc(0, 0, 36, BLUE),
    ]),
    shapes({ p: still([60, 106]), o: moving([20], [80], [20]), s: moving([60, 20], [120, 20], [60, 20]) }, [
      disc(0, 0, 36, INK),
    ]),
  ),
  钟摆: animation(
    shapes({ p: still([60, 14]), r: moving([-36], [36], [-36]) }, [disc(0, 84, 24, GOLD), bar(3, 80, INK)]),
  ),
}
