type Numbers = readonly number[]
type Values = number | Numbers

export interface Scene {
  readonly name: string
  readonly frame: number
  /** Shown before it. */
  readonly via?: readonly number[]
  readonly data: object
  /** The same by hand, on 100 × 100. */
  readonly svg: string
}

const EASE = { i: { x: 0.5, y: 1 }, o: { x: 0.5, y: 0 } }
const LINEAR = { i: { x: 1, y: 1 }, o: { x: 0, y: 0 } }

const still = (k: unknown) => ({ a: 0, k })
const list = (value: Values) => (typeof value === 'number' ? [value] : value)
/** From one value to the next, ten frames each. */
const moving = (values: readonly Values[], more: object = LINEAR) => ({
  a: 1,
  k: values.map((s, index) => ({ t: index * 10, s: list(s), ...more })),
})
const looping = (values: readonly Values[], x: string) => ({ ...moving(values), x })

const transform = (more: object = {}) => ({
  p: still([0, 0]),
  a: still([0, 0]),
  s: still([100, 100]),
  r: still(0),
  o: still(100),
  ...more,
})
const fill = (color: Numbers, o = 100) => ({ ty: 'fl', c: still([...color, 1]), o: still(o) })
const group = (items: readonly object[], more: object = {}) => ({
  ty: 'gr',
  it: [...items, { ty: 'tr', ...transform(more) }],
})
const circle = (x: number, y: number, d: number, way = 1) => ({
  ty: 'el',
  p: still([x, y]),
  s: still([d, d]),
  d: way,
})
const square = (x: number, y: number, side: number, r = 0) => ({
  ty: 'rc',
  p: still([x, y]),
  s: still([side, side]),
  r: still(r),
})
const path = (v: readonly Numbers[], c = true) => {
  const none = v.map(() => [0, 0])
  return { c, v, i: none, o: none }
}

const layer = (ty: number, more: object) => ({ ty, ip: 0, op: 100, st: 0, sr: 1, ks: transform(), ...more })
const shapes = (items: readonly object[], more: object = {}) => layer(4, { shapes: items, ...more })
const file = (layers: readonly object[], assets: readonly object[] = []) => ({
  w: 100,
  h: 100,
  fr: 10,
  ip: 0,
  op: 100,
  layers,
  assets,
})

const BLUE = [0.2, 0.4, 1]
const RED = [1, 0.2, 0.2]
const blue = 'fill="#3366ff"'
const red = 'fill="#ff3333"'
const dot = [group([circle(0, 0, 20), fill(BLUE)])]

const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="40"><path fill="#f33" d="M0 0h40v40H0z"/><path fill="#36f" d="M40 0h40v40H40z"/></svg>',
)}`

export const SCENES: readonly Scene[] = [
  {
    name: 'easing',
    frame: 1,
    data: file([
      shapes(dot, {
        ks: transform({
          p: moving(
            [
              [10, 50],
              [90, 50],
            ],
            EASE,
          ),
          o: moving([100, 0]),
        }),
      }),
    ]),
    svg: `<circle cx="11.172" cy="50" r="10" ${blue} opacity=".9"/>`,
  },
  {
    name: 'hold',
    frame: 9.5,
    data: file([
      shapes(dot, {
        ks: transform({
          p: moving(
            [
              [20, 50],
              [80, 50],
            ],
            { h: 1 },
          ),
        }),
      }),
    ]),
    svg: `<circle cx="20" cy="50" r="10" ${blue}/>`,
  },
  {
    name: 'curved path',
    frame: 5,
    data: file([
      shapes(dot, {
        ks: transform({
          p: moving(
            [
              [10, 10],
              [90, 90],
            ],
            { ...LINEAR, to: [0, 44.15], ti: [-44.15, 0] },
          ),
        }),
      }),
    ]),
    svg: `<circle cx="33.43" cy="66.57" r="10" ${blue}/>`,
  },
  {
    name: 'cycle',
    frame: 23,
    data: file([
      shapes(dot, {
        ks: transform({
          p: looping(
            [
              [20, 50],
              [80, 50],
            ],
            "loopOut('cycle')",
          ),
        }),
      }),
    ]),
    svg: `<circle cx="38" cy="50" r="10" ${blue}/>`,
  },
  {
    name: 'pingpong',
    frame: 13,
    data: file([
      shapes(dot, {
        ks: transform({
          p: looping(
            [
              [20, 50],
              [80, 50],
            ],
            "loopOut('pingpong')",
          ),
        }),
      }),
    ]),
    svg: `<circle cx="62" cy="50" r="10" ${blue}/>`,
  },
  {
    name: 'parents',
    frame: 5,
    // The follower comes first in the file, and its parent is fading.
    data: file([
      shapes([group([square(30, 0, 16), fill(RED)])], { ind: 1, parent: 2, ks: transform({ r: still(45) }) }),
      shapes([group([square(0, 0, 16), fill(BLUE)])], {
        ind: 2,
        parent: 3,
        ks: transform({ r: moving([0, 90]), o: still(50) }),
      }),
      layer(3, { ind: 3, ks: transform({ p: still([50, 50]), s: still([120, 100]) }) }),
    ]),
    svg: `<g transform="translate(50 50) scale(1.2 1) rotate(45)"><path d="M-8-8H8V8H-8z" ${blue} opacity=".5"/>
      <path transform="rotate(45)" d="M22-8h16V8H22z" ${red}/></g>`,
  },
  {
    name: 'masks',
    frame: 5,
    data: file([
      shapes([group([square(50, 50, 90), fill(BLUE)])], {
        hasMask: true,
        masksProperties: [
          {
            mode: 'a',
            pt: still(
              path([
                [10, 10],
                [50, 10],
                [10, 50],
              ]),
            ),
          },
          {
            mode: 'a',
            pt: {
              a: 1,
              k: [
                {
                  t: 0,
                  s: [
                    path([
                      [90, 90],
                      [90, 70],
                      [70, 90],
                    ]),
                  ],
                  ...LINEAR,
                },
                {
                  t: 10,
                  s: [
                    path([
                      [90, 90],
                      [90, 30],
                      [30, 90],
                    ]),
                  ],
                },
              ],
            },
          },
          {
            mode: 'n',
            pt: still(
              path([
                [0, 0],
                [100, 0],
                [100, 100],
                [0, 100],
              ]),
            ),
          },
        ],
      }),
    ]),
    svg: `<path d="M10 10h40L10 50zM90 90V50L50 90z" ${blue}/>`,
  },
  {
    name: 'inverted mask',
    frame: 0,
    data: file([
      shapes([group([square(50, 50, 80), fill(BLUE)])], {
        hasMask: true,
        masksProperties: [
          {
            mode: 'a',
            inv: true,
            pt: still(
              path([
                [30, 30],
                [70, 30],
                [70, 70],
                [30, 70],
              ]),
            ),
          },
        ],
      }),
    ]),
    svg: `<path d="M10 10h80v80H10zM30 30v40h40V30z" ${blue}/>`,
  },
  {
    name: 'matte',
    frame: 5,
    data: file([
      shapes([group([circle(0, 0, 50), fill(RED, 50)])], {
        td: 1,
        ks: transform({
          p: moving([
            [20, 50],
            [80, 50],
          ]),
        }),
      }),
      shapes([group([square(30, 50, 60), fill(BLUE)])], { tt: 1 }),
    ]),
    svg: `<path d="M50 25a25 25 0 0 0 0 50h10V27a25 25 0 0 0-10-2z" ${blue} opacity=".5"/>`,
  },
  {
    name: 'picture as matte',
    frame: 0,
    data: file(
      [
        layer(2, { refId: 'picture', td: 1, ks: transform({ p: still([10, 30]) }) }),
        shapes([group([circle(50, 50, 80), fill(BLUE)])], { tt: 1 }),
      ],
      [{ id: 'picture', w: 80, h: 40, e: 1, p: PICTURE }],
    ),
    svg: `<clipPath id="a"><path d="M10 30h80v40H10z"/></clipPath><circle clip-path="url(#a)" cx="50" cy="50" r="40" ${blue}/>`,
  },
  {
    name: 'ring and strokes',
    frame: 0,
    data: file([
      shapes([
        group([
          circle(50, 50, 80),
          circle(50, 50, 50, 3),
          { ty: 'st', c: still([...RED, 1]), o: still(100), w: still(4), lc: 2, lj: 2 },
          fill(BLUE),
        ]),
        group([
          {
            ty: 'sh',
            ks: still(
              path(
                [
                  [40, 60],
                  [50, 40],
                  [60, 60],
                ],
                false,
              ),
            ),
          },
          {
            ty: 'gs',
            g: { p: 2, k: still([0, ...BLUE, 1, 0, 0, 0]) },
            o: still(100),
            w: still(6),
            lc: 2,
            lj: 2,
          },
        ]),
      ]),
    ]),
    svg: `<path d="M50 10a40 40 0 0 1 0 80 40 40 0 0 1 0-80zm0 15a25 25 0 0 0 0 50 25 25 0 0 0 0-50z" ${blue} stroke="#ff3333" stroke-width="4"/>
      <path d="M40 60l10-20 10 20" fill="none" stroke="#3366ff" stroke-width="6" stroke-linecap="round" stroke-linejoin="round"/>`,
  },
  {
    name: 'groups',
    frame: 5,
    data: file([
      shapes([
        group(
          [
            group([square(0, 0, 20)], {
              p: moving([
                [0, 0],
                [40, 0],
              ]),
            }),
            group([square(0, 30, 20, 6)], { s: still([200, 100]) }),
            fill(BLUE),
          ],
          { p: still([40, 30]), r: still(10) },
        ),
      ]),
    ]),
    svg: `<g transform="translate(40 30) rotate(10)" ${blue}><path d="M10-10h20v20H10z"/><rect x="-20" y="20" width="40" height="20" rx="12" ry="6"/></g>`,
  },
  {
    name: 'star',
    frame: 0,
    data: file([
      shapes([
        group([
          {
            ty: 'sr',
            sy: 1,
            pt: still(4),
            p: still([50, 50]),
            r: still(0),
            or: still(40),
            os: still(0),
            ir: still(20),
            is: still(0),
          },
          fill(BLUE),
        ]),
      ]),
    ]),
    svg: `<path d="M50 10l14.14 25.86L90 50 64.14 64.14 50 90 35.86 64.14 10 50l25.86-14.14z" ${blue}/>`,
  },
  {
    name: 'changed out of sight',
    frame: 30,
    via: [15],
    data: file([
      shapes(
        [
          group([
            {
              ty: 'el',
              p: still([50, 50]),
              s: moving([
                [20, 20],
                [80, 80],
              ]),
            },
            fill(BLUE),
          ]),
        ],
        {
          ks: transform({
            o: {
              a: 1,
              k: [
                { t: 0, s: [0], h: 1 },
                { t: 20, s: [100] },
              ],
            },
          }),
        },
      ),
    ]),
    svg: `<circle cx="50" cy="50" r="40" ${blue}/>`,
  },
  {
    name: 'solid and picture',
    frame: 0,
    data: file(
      [
        layer(2, { refId: 'picture', ks: transform({ p: still([10, 30]), r: still(10) }) }),
        layer(1, { sw: 60, sh: 80, sc: '#dddddd', ks: transform({ p: still([20, 10]) }) }),
      ],
      [{ id: 'picture', w: 80, h: 40, e: 1, p: PICTURE }],
    ),
    svg: `<path d="M20 10h60v80H20z" fill="#ddd"/><g transform="translate(10 30) rotate(10)"><path d="M0 0h40v40H0z" ${red}/><path d="M40 0h40v40H40z" ${blue}/></g>`,
  },
  {
    name: 'compositions',
    frame: 8,
    data: file(
      [
        layer(0, { refId: 'way', w: 100, h: 100, st: 2, sr: 2 }),
        layer(0, { refId: 'way', w: 100, h: 100, tm: still(0.9), ks: transform({ p: still([0, 40]) }) }),
      ],
      [
        {
          id: 'way',
          layers: [
            shapes(dot, {
              ks: transform({
                p: moving([
                  [10, 30],
                  [90, 30],
                ]),
              }),
            }),
          ],
        },
      ],
    ),
    svg: `<circle cx="34" cy="30" r="10" ${blue}/><circle cx="82" cy="70" r="10" ${blue}/>`,
  },
]
