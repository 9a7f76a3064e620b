const FRAMES = 120

interface Frame {
  t: number
  s: number[]
}

const still = (value: number | number[]) => ({ a: 0, k: value })
const easing = { i: { x: 0.5, y: 1 }, o: { x: 0.5, y: 0 } }
const moving = (...frames: Frame[]) => ({ a: 1, k: frames.map(frame => ({ ...frame, ...easing })) })

/** A cloud that rises and sinks, with an arrow passing through it: 180 × 200, four seconds, without an end. */
export function floatingCloud(): object {
  const ellipse = (x: number, y: number, width: number, height: number) => ({
    ty: 'el',
    p: still([x, y]),
    s: still([width, height]),
  })
  const bar = (x: number, y: number, width: number, height: number) => ({
    ty: 'rc',
    p: still([x, y]),
    s: still([width, height]),
    r: still(Math.min(width, height) / 2),
  })
  const group = (colour: number[], items: object[], turn = 0) => ({
    ty: 'gr',
    it: [
      ...items,
      { ty: 'fl', c: still([...colour, 1]), o: still(100) },
      { ty: 'tr', p: still([0, 0]), a: still([0, 0]), s: still([100, 100]), r: still(turn), o: still(100) },
    ],
  })
  const layer = (ind: number, nm: string, p: object, o: object, shapes: object[]) => ({
    ty: 4,
    ind,
    nm,
    ip: 0,
    op: FRAMES,
    st: 0,
    sr: 1,
    ks: { p, o, a: still([0, 0, 0]), s: still([100, 100, 100]), r: still(0) },
    shapes,
  })
  const blue = [0.23, 0.42, 1]
  return {
    v: '5.7.0',
    fr: 30,
    ip: 0,
    op: FRAMES,
    w: 180,
    h: 200,
    nm: 'cloud',
    ddd: 0,
    assets: [],
    layers: [
      layer(
        1,
        'arrow',
        moving({ t: 0, s: [90, 132, 0] }, { t: 60, s: [90, 92, 0] }, { t: FRAMES, s: [90, 132, 0] }),
        moving({ t: 0, s: [0] }, { t: 30, s: [100] }, { t: 90, s: [100] }, { t: FRAMES, s: [0] }),
        [
          group(blue, [bar(0, 8, 8, 40)]),
          group(blue, [bar(0, -12, 8, 24)], 45),
          group(blue, [bar(0, -12, 8, 24)], -45),
        ],
      ),
      layer(
        2,
        'cloud',
        moving({ t: 0, s: [90, 112, 0] }, { t: 60, s: [90, 100, 0] }, { t: FRAMES, s: [90, 112, 0] }),
        still(100),
        [
          group(
            [0.87, 0.92, 1],
            [ellipse(-36, 12, 56, 56), ellipse(0, -10, 84, 84), ellipse(38, 10, 60, 60), bar(2, 26, 128, 28)],
          ),
        ],
      ),
    ],
  }
}
