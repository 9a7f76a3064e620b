import { Graphics, LINE_CAP, LINE_JOIN } from 'pixi.js-legacy'
import { Graphics3D } from './depth/objects-3d.ts'
import type { ShapeStyle } from './frames/shapes-frames.ts'
import { combine, getPoints, isClockwise, trace } from './shape-drawing.ts'

/** One fill or stroke of a shape layer. */
export interface Primitive extends Graphics {
  /** Takes over what has changed in its style. */
  updateLottiePrimitive(): void
}

/** It is drawn when it is in sight: what changes before that is not lost. */
const painted = <G extends new (...args: any[]) => Graphics>(Base: G) =>
  class extends Base implements Primitive {
    private style: ShapeStyle | undefined
    private isStale = true

    paint(style: ShapeStyle): this {
      this.style = style
      this.place()
      return this
    }

    updateLottiePrimitive(): void {
      if (this.style?.preTransforms.some(({ _mdf }) => _mdf)) this.place()
      if (this.style?._mdf) this.isStale = true
    }

    override updateTransform(): void {
      super.updateTransform()
      if (!this.isStale || this.worldAlpha <= 0 || !this.style) return
      this.isStale = false
      draw(this, this.style)
    }

    private place(): void {
      const { preTransforms = [] } = this.style ?? {}
      if (preTransforms.length > 0) this.transform.setFromMatrix(combine(preTransforms))
    }
  }

export const ShapePrimitive = painted(Graphics)
export const ShapePrimitive3D = painted(Graphics3D)

const CAPS = { butt: LINE_CAP.BUTT, round: LINE_CAP.ROUND, square: LINE_CAP.SQUARE }
const JOINS = { miter: LINE_JOIN.MITER, round: LINE_JOIN.ROUND, bevel: LINE_JOIN.BEVEL }

function draw(graphics: Graphics, style: ShapeStyle): void {
  const { type, isStroke, wi, co, coOp, cap, join, miterLimit, elements } = style
  graphics.clear()
  if (coOp <= 0 || (isStroke && wi <= 0)) return
  if (isStroke) {
    graphics.lineStyle({ width: wi, color: co, alpha: coOp, cap: CAPS[cap], join: JOINS[join], miterLimit })
  } else graphics.beginFill(co, coOp)
  let reference: boolean | undefined
  for (const { path, transforms } of elements) {
    if (path.v.length < 2) continue
    const points = getPoints(path.v, transforms.length > 0 ? combine(transforms) : undefined)
    const winding = isClockwise(points)
    reference ??= winding
    const isHole = type === 'fl' && winding !== reference
    if (isHole) graphics.beginHole()
    trace(graphics, points, path.v.closed)
    if (isHole) graphics.endHole()
  }
  graphics.endFill()
}
