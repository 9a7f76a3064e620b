import type { LayerData } from './lottie-data.ts'
import { LottieEventer } from './lottie-eventer.ts'
import { getPathFrames, type PathFrames } from './path-frames.ts'
import { type Dynamic, DynamicPropertyContainer, NumberFrames, type PropertyHolder } from './properties.ts'
import { ShapesFrames } from './shapes-frames.ts'
import { TransformFrames } from './transform-frames.ts'

/** What the layers of one composition have in common. */
export interface Composition {
  readonly w: number
  readonly h: number
  readonly op: number
  readonly st: number
  readonly frameRate: number
  /** Layers that last until its end stay after it. */
  readonly overlapMode: boolean
}

/** The masks of a layer. */
export class MaskFrames extends DynamicPropertyContainer {
  readonly viewData: readonly { readonly path: PathFrames; readonly inv: boolean }[]

  constructor(data: LayerData, holder: PropertyHolder) {
    super(holder)
    this.viewData = (data.masksProperties ?? [])
      .filter(({ mode, cl }) => mode !== 'n' && cl !== false)
      .map(({ pt, inv = false }) => ({ path: getPathFrames(pt, this), inv }))
  }
}

/** What a layer is at each frame; its display hears "updatelayer" when something has changed. */
export class BaseLottieLayer extends LottieEventer implements PropertyHolder {
  readonly data: LayerData
  readonly composition: Composition
  readonly transform: TransformFrames | undefined
  readonly masks: MaskFrames | undefined
  /** Whose transform it follows. */
  transformHierarchy: BaseLottieLayer | undefined
  isInRange = false
  _mdf = false
  protected readonly dynamicProperties: Dynamic[] = []
  private isHierarchyBySomeLayer = false
  private readonly isOverlapLayer: boolean

  constructor(data: LayerData, composition: Composition) {
    super()
    this.data = data
    this.composition = composition
    this.isOverlapLayer = data.op >= composition.op - composition.st
    this.transform = data.ks && new TransformFrames(data.ks, this, Boolean(data.ao))
    const masks = data.hasMask ? new MaskFrames(data, this) : undefined
    this.masks = masks?.viewData.length ? masks : undefined
  }

  addDynamicProperty(property: Dynamic): void {
    if (!this.dynamicProperties.includes(property)) this.dynamicProperties.push(property)
  }

  setTransformHierarchy(layer: BaseLottieLayer): void {
    this.transformHierarchy = layer
    layer.isHierarchyBySomeLayer = true
  }

  updateFrame(frame: number): void {
    this.updateLayerFrame(frame)
    if (this._mdf) this.emit('updatelayer', this)
  }

  protected updateLayerFrame(frame: number): void {
    const { ip, op } = this.data
    const staysOn = this.composition.overlapMode && this.isOverlapLayer
    const isInRange = ip <= frame && (staysOn || frame <= op)
    this._mdf = isInRange !== this.isInRange
    this.isInRange = isInRange
    for (const property of this.dynamicProperties) {
      // Another layer may follow it while it is out of sight.
      if (!isInRange && !(this.isHierarchyBySomeLayer && property === this.transform)) continue
      property.getValue(frame)
      if (property._mdf) this._mdf = true
    }
  }
}

export class CompLottieLayer extends BaseLottieLayer {
  readonly childLayers: BaseLottieLayer[] = []
  private readonly tm: NumberFrames | undefined

  constructor(data: LayerData, composition: Composition) {
    super(data, composition)
    this.tm = data.tm && new NumberFrames(data.tm, composition.frameRate, this)
  }

  override updateFrame(frame: number): void {
    super.updateFrame(frame)
    const childFrame = this.childFrame(frame)
    for (const child of this.childLayers) child.updateFrame(childFrame)
  }

  private childFrame(frame: number): number {
    const { st = 0, sr = 1, op } = this.data
    if (!this.tm) return (frame - st) / (sr || 1)
    // Its last frame is the one before its end.
    return this.tm.v === op ? this.tm.v - 1 : this.tm.v
  }
}

export class ShapeLottieLayer extends BaseLottieLayer {
  readonly shapes = new ShapesFrames(this.data.shapes ?? [], this)
}

/** By the kinds of the format. What is missing here, as texts and cameras, is passed over. */
export const LAYERS: Readonly<
  Record<number, new (data: LayerData, composition: Composition) => BaseLottieLayer>
> = {
  0: CompLottieLayer,
  1: class SolidLottieLayer extends BaseLottieLayer {},
  2: class SpriteLottieLayer extends BaseLottieLayer {},
  3: class NullLottieLayer extends BaseLottieLayer {},
  4: ShapeLottieLayer,
}
