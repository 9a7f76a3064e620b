const FRAMES = 120

interface Frame {
  t: number
  s: number[]
}

const still = (value: unknown) => ({ a: 0, k: value })
const easing = { i: { x: 0.5, y: 1 }, o: { x: 0.5, y: 0 } }
const moving = (...frames: Frame[]) => ({ a: 1, k: frames.map(frame => ({ ...frame, ...easing })) })

/**
 * An animation of a cloud that rises and sinks, with an arrow in front of the cloud. The animation takes four seconds,
 * and can be repeated without a visible jump.
 */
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
  const line = (...v: number[][]) => {
    const straight = v.map(() => [0, 0])
    return { ty: 'sh', ks: still({ c: false, v, i: straight, o: straight }) }
  }
  const group = (...items: object[]) => ({
    ty: 'gr',
    it: [
      ...items,
      { ty: 'tr', p: still([0, 0]), a: still([0, 0]), s: still([100, 100]), r: still(0), o: still(100) },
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
          group(line([0, 24], [0, -20], [-16, -4], [0, -20], [16, -4]), {
            ty: 'st',
            c: still([0.23, 0.42, 1, 1]),
            o: still(100),
            w: still(8),
            lc: 2,
            lj: 2,
          }),
        ],
      ),
      layer(
        2,
        'cloud',
        moving({ t: 0, s: [90, 112, 0] }, { t: 60, s: [90, 100, 0] }, { t: FRAMES, s: [90, 112, 0] }),
        still(100),
        [
          group(
            ellipse(-36, 12, 56, 56),
            ellipse(0, -10, 84, 84),
            ellipse(38, 10, 60, 60),
            bar(1, 26, 84, 28),
            { ty: 'fl', c: still([0.87, 0.92, 1, 1]), o: still(100) },
          ),
        ],
      ),
    ],
  }
}
