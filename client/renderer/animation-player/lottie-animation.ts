import type { Container } from 'pixi.js-legacy'
import { AnimationGroup, createElement, type LayerElement } from './elements.ts'
import { completeData } from './frames/data-manager.ts'
import { type BaseLottieLayer, CompLottieLayer, type Composition, LAYERS } from './frames/layers.ts'
import type { LayerData, LottieData } from './frames/lottie-data.ts'
import { TextureLoader } from './texture-loader.ts'
import { Timeline, type TimelineOptions } from './timeline.ts'

export interface AnimationOptions extends TimelineOptions {
  /** Before relative addresses of pictures. */
  readonly prefix?: string
}

/** One animation: its layers, their pictures, and its time. */
export class LottieAnimation {
  readonly data: LottieData
  readonly timeline: Timeline
  /** What the renderer draws. */
  readonly group = new AnimationGroup()
  private readonly root: CompLottieLayer
  private readonly textures: TextureLoader | undefined

  /** Throws for what can't be played. */
  constructor(source: unknown, options: AnimationOptions = {}) {
    const data = completeData(source)
    this.data = data
    this.timeline = new Timeline(data, options)
    const pictures = (data.assets ?? []).filter(({ u, p, up, e }) => u || p || up || e)
    const prefix = options.prefix ?? data.prefix ?? ''
    if (pictures.length > 0) this.textures = new TextureLoader(pictures, prefix)
    const { ip, op, layers, w, h } = data
    this.root = new CompLottieLayer({ ty: 0, ip, op, layers, w, h }, compositionOf(data, data, options))
    this.build(this.root, this.group, options)
    this.update(0)
  }

  /** At once where there are no pictures. */
  whenPicturesLoaded(callback: () => void): void {
    if (this.textures) this.textures.whenLoaded(callback)
    else callback()
  }

  update(ms: number): void {
    this.timeline.step(ms, frame => this.root.updateFrame(frame))
  }

  destroy(): void {
    this.group.destroy({ children: true })
    this.textures?.destroy()
  }

  /** From the lowest layer up: so they are drawn. */
  private build(comp: CompLottieLayer, display: Container, options: AnimationOptions): void {
    const composition = compositionOf(this.data, comp.data, options)
    const built = new Map<number, { readonly layer: BaseLottieLayer; readonly element: LayerElement }>()
    const layers = comp.data.layers ?? []
    const idOf = (data: LayerData) => data.ind ?? layers.indexOf(data)
    for (const data of layers.toReversed()) {
      const Layer = LAYERS[data.ty]
      if (!Layer) continue
      const layer = new Layer(data, composition)
      const element = createElement(layer, this.group.stage, id => this.textures?.getPicture(id))
      built.set(idOf(data), { layer, element })
    }
    for (const [place, data] of [...layers.entries()].reverse()) {
      const own = built.get(idOf(data))
      if (!own) continue
      const followed = data.parent === undefined ? undefined : built.get(data.parent)
      if (followed) {
        own.layer.setTransformHierarchy(followed.layer)
        own.element.hierarchy = followed.element
      }
      const below = layers[place + 1]
      if (data.td === 1 && below?.tt === 1) built.get(idOf(below))?.element.setMatte(own.element)
      comp.childLayers.push(own.layer)
      display.addChild(own.element)
      if (own.layer instanceof CompLottieLayer) this.build(own.layer, own.element, options)
    }
  }
}

function compositionOf(
  { w, h, fr }: LottieData,
  own: { readonly w?: number; readonly h?: number; readonly op: number; readonly st?: number },
  { overlapMode = false }: AnimationOptions,
): Composition {
  return { w: own.w ?? w, h: own.h ?? h, op: own.op, st: own.st ?? 0, frameRate: fr, overlapMode }
}
