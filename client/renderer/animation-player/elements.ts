import {
  type CanvasRenderer,
  Container,
  Graphics,
  LINE_CAP,
  LINE_JOIN,
  Sprite,
  type Texture,
} from 'pixi.js-legacy'
import { type BaseLottieLayer, type MaskFrames, ShapeLottieLayer } from './frames/layers.ts'
import type { AssetData } from './frames/lottie-data.ts'
import type { ShapeStyle } from './frames/shapes-frames.ts'
import { ScratchCanvases } from './scratch-canvases.ts'
import { combine, getPoints, isClockwise, trace } from './shape-drawing.ts'

/** What all elements of an animation share while it is drawn. */
export class Stage {
  /** Grows with each pass over all transforms. */
  pass = 0
  readonly scratch = new ScratchCanvases()
}

/** Holds a whole animation. */
export class AnimationGroup extends Container {
  readonly stage = new Stage()

  override updateTransform(): void {
    this.stage.pass++
    super.updateTransform()
  }
}

/** A layer on the screen. It takes over what has changed when its record says so. */
export class LayerElement extends Container {
  /** Whose transform stands in for that of the composition around. */
  hierarchy: LayerElement | undefined
  readonly lottieLayer: BaseLottieLayer
  private readonly stage: Stage
  private readonly layerMask: LayerMaskGraphics | undefined
  private pass = 0

  constructor(layer: BaseLottieLayer, stage: Stage) {
    super()
    this.lottieLayer = layer
    this.stage = stage
    if (layer.masks) {
      this.layerMask = this.addChild(new LayerMaskGraphics(layer.composition))
      this.mask = this.layerMask
    }
    this.updateLottie(true)
    layer.on('updatelayer', () => this.updateLottie())
  }

  protected updateLottie(force = false): void {
    const { transform, masks, isInRange } = this.lottieLayer
    if (transform && (force || transform._mdf)) {
      const { x, y, pivotX, pivotY, scaleX, scaleY, rotation, opacity } = transform
      this.position.set(x, y)
      this.pivot.set(pivotX, pivotY)
      this.scale.set(scaleX, scaleY)
      this.rotation = rotation
      this.alpha = opacity
    }
    if (masks && (force || masks._mdf)) this.layerMask!.updateMasks(masks)
    this.visible = isInRange
  }

  /**
   * It shows only where `matte` is drawn, unless it has masks of its own. The renderer's masks would do for outlines, but
   * not for pictures and opacity.
   */
  setMatte(matte: LayerElement): void {
    matte.renderable = false
    if (!this.layerMask) this.renderCanvas = renderer => this.renderCut(renderer, matte)
  }

  /** Once a pass, whoever asks for it: who is followed comes first. */
  override updateTransform(): void {
    if (this.pass === this.stage.pass) return
    this.pass = this.stage.pass
    this.hierarchy?.updateTransform()
    this._boundsID++
    this.transform.updateTransform((this.hierarchy ?? this.parent).transform)
    this.worldAlpha = this.alpha * this.parent.worldAlpha
    for (const child of this.children) if (child.visible) child.updateTransform()
  }

  private renderCut(renderer: CanvasRenderer, matte: LayerElement): void {
    if (!matte.visible || !this.visible) return
    const system = renderer.canvasContext
    const target = system.activeContext
    const { scratch } = this.stage
    const [layer, shape] = [scratch.take(target), scratch.take(target)]
    system.activeContext = layer
    Container.prototype.renderCanvas!.call(this, renderer)
    system.activeContext = shape
    matte.renderable = true
    matte.renderCanvas!(renderer)
    matte.renderable = false
    system.activeContext = target
    scratch.cut(layer, shape)
    scratch.put(layer, target)
    scratch.give(layer, shape)
  }
}

export class ShapeElement extends LayerElement {
  private readonly primitives: readonly ShapePrimitive[]

  constructor(layer: ShapeLottieLayer, stage: Stage) {
    super(layer, stage)
    this.primitives = layer.shapes.stylesList.map(style => this.addChild(new ShapePrimitive(style)))
  }

  protected override updateLottie(force = false): void {
    super.updateLottie(force)
    const { shapes } = this.lottieLayer as ShapeLottieLayer
    // The first call comes before there are any.
    if (shapes._mdf) for (const primitive of this.primitives ?? []) primitive.updateLottiePrimitive()
  }
}

export class SolidElement extends LayerElement {
  constructor(layer: BaseLottieLayer, stage: Stage) {
    super(layer, stage)
    const { sw = 0, sh = 0, sc = '' } = layer.data
    const color = Number.parseInt(sc.replace('#', ''), 16) || 0
    this.addChild(new Graphics().beginFill(color).drawRect(0, 0, sw, sh).endFill())
  }
}

export class SpriteElement extends LayerElement {
  constructor(layer: BaseLottieLayer, stage: Stage, asset: AssetData, texture: Texture) {
    super(layer, stage)
    const sprite = this.addChild(new Sprite(texture))
    // However many pixels the picture has, and whenever it comes.
    const adapt = () => {
      sprite.width = asset.w ?? texture.width
      sprite.height = asset.h ?? texture.height
    }
    adapt()
    texture.on('update', adapt)
  }
}

export function createElement(
  layer: BaseLottieLayer,
  stage: Stage,
  getPicture: (id: string) => { readonly asset: AssetData; readonly texture: Texture } | undefined,
): LayerElement {
  const { ty, refId = '' } = layer.data
  if (layer instanceof ShapeLottieLayer) return new ShapeElement(layer, stage)
  if (ty === 1) return new SolidElement(layer, stage)
  const picture = ty === 2 && getPicture(refId)
  return picture
    ? new SpriteElement(layer, stage, picture.asset, picture.texture)
    : new LayerElement(layer, stage)
}

/** One fill or stroke. It is drawn when it is in sight: what changes before that is not lost. */
class ShapePrimitive extends Graphics {
  private readonly primitive: ShapeStyle
  private isStale = true

  constructor(primitive: ShapeStyle) {
    super()
    this.primitive = primitive
    this.place()
  }

  updateLottiePrimitive(): void {
    if (this.primitive.preTransforms.some(({ _mdf }) => _mdf)) this.place()
    if (this.primitive._mdf) this.isStale = true
  }

  override updateTransform(): void {
    super.updateTransform()
    if (!this.isStale || this.worldAlpha <= 0) return
    this.isStale = false
    this.redraw()
  }

  private place(): void {
    const { preTransforms } = this.primitive
    if (preTransforms.length > 0) this.transform.setFromMatrix(combine(preTransforms))
  }

  private redraw(): void {
    const { type, isStroke, wi, co, coOp, cap, join, miterLimit, elements } = this.primitive
    this.clear()
    if (coOp <= 0 || (isStroke && wi <= 0)) return
    if (isStroke) {
      this.lineStyle({
        width: wi,
        color: co,
        alpha: coOp,
        cap: CAPS[cap],
        join: JOINS[join],
        miterLimit,
      })
    } else this.beginFill(co, coOp)
    let reference: boolean | undefined
    for (const { path, transforms } of elements) {
      if (path.v.length < 2) continue
      const points = getPoints(path.v, transforms.length > 0 ? combine(transforms) : undefined)
      const winding = isClockwise(points)
      reference ??= winding
      const isHole = type === 'fl' && winding !== reference
      if (isHole) this.beginHole()
      trace(this, points, path.v.closed)
      if (isHole) this.endHole()
    }
    this.endFill()
  }
}

const CAPS = { butt: LINE_CAP.BUTT, round: LINE_CAP.ROUND, square: LINE_CAP.SQUARE }
const JOINS = { miter: LINE_JOIN.MITER, round: LINE_JOIN.ROUND, bevel: LINE_JOIN.BEVEL }

/** Everything that any mask of a layer leaves in sight. */
class LayerMaskGraphics extends Graphics {
  private readonly box: { readonly w: number; readonly h: number }

  constructor(box: { readonly w: number; readonly h: number }) {
    super()
    this.box = box
  }

  updateMasks({ viewData }: MaskFrames): void {
    const { w, h } = this.box
    this.clear().beginFill(0)
    for (const { path, inv } of viewData) {
      if (inv) this.drawPolygon(0, 0, w, 0, w, h, 0, h).beginHole()
      if (path.v.length > 1) trace(this, path.v.points, true)
      if (inv) this.endHole()
    }
    this.endFill()
  }
}
