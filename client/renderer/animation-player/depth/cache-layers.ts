import {
  Container,
  type DisplayObject,
  type IDestroyOptions,
  type Renderer,
  RenderTexture,
  Texture,
} from 'pixi.js-legacy'
import type { CameraLottieLayer, CameraNullLottieLayer } from '../frames/layers.ts'
import { drawInto, TextureLayers } from '../texture-layers.ts'
import { batch3dOf, Planes } from './batch-3d.ts'
import { giveSpace, Sprite3D, spaceOf } from './objects-3d.ts'
import { CameraTransform3D, type Size } from './transform-3d.ts'

/** The camera of an animation. It contains the layers that it shows. */
export class Perspective3D extends Container {
  constructor(size: Size, isNullCamera = true, isOneNodeCamera = true) {
    super()
    giveSpace(this, new CameraTransform3D(size, isNullCamera, isOneNodeCamera))
  }

  get perspective(): CameraTransform3D {
    return spaceOf(this) as CameraTransform3D
  }
}

/** Draws a flat picture of what a camera sees. Near objects hide the objects behind them. */
export class Perspective3DLayer extends Container {
  readonly camera: Perspective3D
  depthTest: boolean
  private readonly sheets = new TextureLayers(true)

  constructor(size: Size, isNullCamera = true, isOneNodeCamera = true, depthTest = true) {
    super()
    this.depthTest = depthTest
    this.camera = super.addChild(new Perspective3D(size, isNullCamera, isOneNodeCamera))
  }

  override addChild<C extends DisplayObject[]>(...children: C): C[0] {
    return this.camera.addChild(...children)
  }

  override render(renderer: Renderer): void {
    if (!this.visible || this.worldAlpha <= 0 || !this.renderable) return
    const batch = batch3dOf(renderer)
    const { planes } = batch
    const { depthTest } = batch.state
    const picture = this.sheets.take(renderer)
    drawInto(renderer, picture, () => {
      batch.planes = new Planes()
      batch.state.depthTest = this.depthTest
      super.render(renderer)
    })
    batch.planes = planes
    batch.state.depthTest = depthTest
    this.sheets.put(renderer, picture)
    this.sheets.give(picture)
  }

  override destroy(options?: IDestroyOptions | boolean): void {
    this.sheets.destroy()
    super.destroy(options)
  }
}

/** Shows what the camera of a composition sees. */
export class PerspectiveElement3D extends Perspective3DLayer {
  readonly lottieLayer: CameraLottieLayer | CameraNullLottieLayer

  constructor(layer: CameraLottieLayer | CameraNullLottieLayer, depthTest = true) {
    const { w: width, h: height } = layer.composition
    super({ width, height }, layer.isNullCamera, layer.isOneNodeCamera, depthTest)
    this.lottieLayer = layer
    this.updateLottie()
    layer.on('updatelayer', () => this.updateLottie())
  }

  updateLottie(): void {
    const { lottieLayer } = this
    const { perspective } = this.camera
    perspective.perspective = lottieLayer.pe.v
    if (lottieLayer.isNullCamera || !lottieLayer.transform) return
    const { x, y, z, pivotX, pivotY, pivotZ, turns, or } = lottieLayer.transform
    perspective.position.set(x, y, z)
    if (!lottieLayer.isOneNodeCamera) perspective.pivot.set(pivotX, pivotY, pivotZ)
    if (turns) perspective.rotation.set(turns[0].v, turns[1].v, turns[2].v)
    if (or) perspective.orientation.set(or.v[0], or.v[1], or.v[2])
  }
}

const MAX_SIDE = 4096

/** Draws flat objects into one picture, which can be moved and turned in space. */
export class Wrap2DTo3D extends Sprite3D {
  private readonly content = new Container()
  private picture: RenderTexture | undefined

  constructor() {
    super(Texture.EMPTY)
  }

  override addChild<C extends DisplayObject[]>(...children: C): C[0] {
    return this.content.addChild(...children)
  }

  /** The content ignores the transforms of the outer containers. These transforms apply to the finished picture. */
  override updateTransform(): void {
    super.updateTransform()
    const parent = this.content.enableTempParent()
    this.content.updateTransform()
    this.content.disableTempParent(parent)
  }

  override _render(renderer: Renderer): void {
    const frame = this.content.getBounds(true).clone().ceil(renderer.resolution)
    if (!(frame.width > 0 && frame.height > 0)) return
    this.picture ??= RenderTexture.create({ width: 1, height: 1, multisample: renderer.multisample })
    this.picture.setResolution(Math.min(renderer.resolution, MAX_SIDE / Math.max(frame.width, frame.height)))
    this.picture.resize(frame.width, frame.height)
    drawInto(renderer, this.picture, () => this.content.render(renderer), { frame })
    this.texture = this.picture
    this.anchor.set(-frame.x / frame.width, -frame.y / frame.height)
    super._render(renderer)
  }

  override destroy(options?: IDestroyOptions | boolean): void {
    this.picture?.destroy(true)
    this.content.destroy(options)
    super.destroy(options)
  }
}
