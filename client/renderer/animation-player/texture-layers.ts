import {
  type BLEND_MODES,
  type MSAA_QUALITY,
  type Rectangle,
  type Renderer,
  RenderTexture,
  Sprite,
  Transform,
} from 'pixi.js-legacy'

interface Look {
  readonly blendMode?: BLEND_MODES
  readonly opacity?: number
}

/**
 * Keeps textures for reuse. The player draws some layers on a separate texture first, and then draws this texture onto
 * the picture.
 */
export class TextureLayers {
  private readonly free: RenderTexture[] = []
  private readonly withDepth: boolean

  constructor(withDepth = false) {
    this.withDepth = withDepth
  }

  /** Returns an empty texture. It is as large as the canvas or texture into which the renderer is drawing now. */
  take({ renderTexture, resolution, multisample }: Renderer): RenderTexture {
    const { current, sourceFrame } = renderTexture
    const sharpness = current?.baseTexture.resolution ?? resolution
    const texture = this.free.pop() ?? this.make(multisample)
    if (texture.resolution !== sharpness) texture.setResolution(sharpness)
    texture.resize(sourceFrame.width, sourceFrame.height)
    return texture
  }

  give(...textures: readonly RenderTexture[]): void {
    this.free.push(...textures)
  }

  destroy(): void {
    for (const texture of this.free) texture.destroy(true)
    this.free.length = 0
  }

  /**
   * Draws one of the textures onto the picture. The texture is as large as the picture, so everything on it keeps its
   * place.
   */
  put(renderer: Renderer, texture: RenderTexture, { blendMode, opacity = 1 }: Look = {}): void {
    const sprite = new Sprite(texture)
    const { x, y } = renderer.renderTexture.sourceFrame
    sprite.position.set(x, y)
    if (blendMode !== undefined) sprite.blendMode = blendMode
    sprite.transform.updateTransform(Transform.IDENTITY)
    sprite.worldAlpha = opacity
    sprite.render(renderer)
    renderer.batch.flush()
    sprite.destroy()
  }

  private make(multisample: MSAA_QUALITY): RenderTexture {
    const texture = RenderTexture.create({ width: 1, height: 1, multisample })
    if (this.withDepth) texture.framebuffer.enableDepth()
    return texture
  }
}

/**
 * Calls `draw` while the renderer draws on `texture`. `frame` is the part of the picture that the texture covers.
 * Afterwards the renderer draws on its former target again.
 */
export function drawInto(
  { batch, renderTexture, framebuffer }: Renderer,
  texture: RenderTexture,
  draw: () => void,
  { frame, clear = true }: { readonly frame?: Rectangle; readonly clear?: boolean } = {},
): void {
  batch.flush()
  const { current } = renderTexture
  const source = renderTexture.sourceFrame.clone()
  const destination = renderTexture.destinationFrame.clone()
  renderTexture.bind(texture, frame ?? source)
  if (clear) renderTexture.clear([0, 0, 0, 0])
  draw()
  batch.flush()
  framebuffer.blit()
  renderTexture.bind(current ?? undefined, source, destination)
}
