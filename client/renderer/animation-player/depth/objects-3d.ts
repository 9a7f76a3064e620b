import { Container, Graphics, Sprite, Text, type Transform } from 'pixi.js-legacy'
import type { Matrix4 } from '../frames/matrix4.ts'
import { Transform3D } from './transform-3d.ts'

export const spaceOf = (object: Container) => object.transform as unknown as Transform3D

export function giveSpace(object: Container, transform = new Transform3D()): void {
  object.transform = transform as unknown as Transform
}

export class Container3D extends Container {
  constructor() {
    super()
    giveSpace(this)
  }
}

/**
 * Writes each point's place on the screen to `seen`. `projected` receives x, y, z and a weight, by which the renderer
 * divides these three.
 */
function project(
  { props: p }: Matrix4,
  flat: ArrayLike<number>,
  projected: Float32Array,
  seen: Float32Array,
): void {
  for (let index = 0; index < flat.length; index += 2) {
    const [x, y] = [flat[index]!, flat[index + 1]!]
    const weight = p[3]! * x + p[7]! * y + p[15]!
    const [atX, atY] = [p[0]! * x + p[4]! * y + p[12]!, p[1]! * x + p[5]! * y + p[13]!]
    projected.set([atX, atY, p[2]! * x + p[6]! * y + p[14]!, weight], index * 2)
    seen[index] = atX / weight
    seen[index + 1] = atY / weight
  }
}

const inSpace = <S extends new (...args: any[]) => Sprite>(Base: S) =>
  class extends Base {
    /**
     * The projected corners of the object. Each has four numbers: x, y, z, and the weight by which the renderer divides
     * these three.
     */
    readonly vertexDataProjected = new Float32Array(16)
    private reckonedFrom: readonly unknown[] = []

    constructor(...args: any[]) {
      super(...args)
      giveSpace(this)
      this.pluginName = 'batch3d'
    }

    override calculateVertices(): void {
      const { _texture: texture, anchor } = this
      this.uvs = texture._uvs.uvsFloat32
      const { _worldID, worldTransform } = spaceOf(this)
      const from = [_worldID, texture, texture._updateID, anchor.x, anchor.y]
      if (from.every((value, index) => value === this.reckonedFrom[index])) return
      this.reckonedFrom = from
      const { trim, orig } = texture
      const left = (trim?.x ?? 0) - anchor.x * orig.width
      const top = (trim?.y ?? 0) - anchor.y * orig.height
      const right = left + (trim ?? orig).width
      const bottom = top + (trim ?? orig).height
      const corners = [left, top, right, top, right, bottom, left, bottom]
      project(worldTransform, corners, this.vertexDataProjected, this.vertexData)
    }
  }

export class Sprite3D extends inSpace(Sprite) {}

export class Text3D extends inSpace(Text) {}

export class Graphics3D extends Graphics {
  /**
   * Four numbers for each point of the shape: x, y, z, and the weight by which the renderer divides these three. All
   * batches of the shape share this list.
   */
  vertexDataProjected = new Float32Array()
  private worldID = Number.NaN

  constructor() {
    super()
    giveSpace(this)
    this.pluginName = 'batch3d'
    // Only shapes in batches are drawn with depth. The renderer would leave large shapes out of the batches, so make it
    // accept them there.
    Object.assign(this.geometry, { isBatchable: () => this.geometry.points.length <= 2 * 0xffff })
  }

  override calculateVertices(): void {
    const { _worldID, worldTransform } = spaceOf(this)
    if (this.worldID === _worldID) return
    this.worldID = _worldID
    project(worldTransform, this.geometry.points, this.vertexDataProjected, this.vertexData)
  }

  protected override _populateBatches(): void {
    super._populateBatches()
    this.worldID = Number.NaN
    this.vertexDataProjected = new Float32Array(this.geometry.points.length * 2)
    this.geometry.batches.forEach(({ attribStart, attribSize }, index) => {
      const from = attribStart * 4
      Object.assign(this.batches[index]!, {
        worldTransform: this.worldTransform,
        vertexDataProjected: this.vertexDataProjected.subarray(from, from + attribSize * 4),
      })
    })
  }
}
