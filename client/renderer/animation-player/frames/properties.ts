import { getExpression, type Remap } from './expression-loops.ts'
import { isKeyframed, KeyframeTrack, toList } from './keyframe-track.ts'
import type { PropertyData } from './lottie-data.ts'

/** Something that changes in the course of an animation. */
export interface Dynamic {
  /** Whether it changed when its value was last asked for. */
  readonly _mdf: boolean
  getValue(frame: number): void
}

/** Has its properties evaluated for each frame. */
export interface PropertyHolder {
  addDynamicProperty(property: Dynamic): void
}

/** Holds properties that belong together, and stands for them with its own holder as soon as one of them moves. */
export abstract class DynamicPropertyContainer implements Dynamic, PropertyHolder {
  _mdf = false
  readonly dynamicProperties: Dynamic[] = []
  private readonly holder: PropertyHolder
  private frameId = Number.NaN

  constructor(holder: PropertyHolder) {
    this.holder = holder
  }

  addDynamicProperty(property: Dynamic): void {
    if (this.dynamicProperties.includes(property)) return
    this.dynamicProperties.push(property)
    if (this.dynamicProperties.length === 1) this.holder.addDynamicProperty(this)
  }

  getValue(frame: number): void {
    this._mdf = false
    if (frame === this.frameId) return
    this.frameId = frame
    for (const property of this.dynamicProperties) {
      property.getValue(frame)
      if (property._mdf) this._mdf = true
    }
    if (this._mdf) this.refresh(frame)
  }

  /** Something in it has changed. */
  protected refresh(_frame: number): void {}
}

/** Smaller changes are not worth drawing. */
const THRESHOLD = 0.00001

/** A list of numbers, fixed or keyframed; `mult` brings it to the player's own units. */
export class VectorFrames implements Dynamic {
  _mdf = false
  readonly v: Float32Array
  private readonly mult: number
  private readonly track: KeyframeTrack | undefined
  private readonly expression: Remap | undefined
  private readonly raw: Float32Array
  private frameId = Number.NaN

  constructor(data: PropertyData, mult: number, holder: PropertyHolder, turns = false) {
    this.mult = mult
    const { k, x } = data
    if (isKeyframed(k)) {
      this.track = new KeyframeTrack(k, turns)
      this.expression = getExpression(typeof x === 'string' ? x : undefined, k)
      this.raw = new Float32Array(this.track.size)
      this.v = new Float32Array(this.track.size)
      this.evaluate(k[0]!.t)
      holder.addDynamicProperty(this)
    } else {
      this.raw = Float32Array.from(toList(k))
      this.v = this.raw.map(value => value * mult)
    }
  }

  getValue(frame: number): void {
    this._mdf = false
    this.evaluate(this.expression ? this.expression(frame) : frame)
  }

  /** Of its keyframes. */
  get firstTime(): number {
    return this.track?.firstTime ?? 0
  }
  get lastTime(): number {
    return this.track?.lastTime ?? 0
  }

  /** Without a change of the present value. */
  valueAt(frame: number): Float32Array {
    const value = new Float32Array(this.v.length)
    if (this.track) this.track.valueAt(this.expression?.(frame) ?? frame, value)
    else value.set(this.raw)
    return value.map(entry => entry * this.mult)
  }

  private evaluate(frame: number): void {
    if (!this.track || frame === this.frameId) return
    this.frameId = frame
    this.track.valueAt(frame, this.raw)
    for (let index = 0; index < this.v.length; index++) {
      const value = this.raw[index]! * this.mult
      if (Math.abs(value - this.v[index]!) <= THRESHOLD) continue
      this.v[index] = value
      this._mdf = true
    }
  }
}

/** One number. */
export class NumberFrames implements Dynamic {
  private readonly frames: VectorFrames

  constructor(data: PropertyData, mult: number, holder: PropertyHolder) {
    this.frames = new VectorFrames(data, mult, holder)
  }

  get v(): number {
    return this.frames.v[0] ?? 0
  }
  get _mdf(): boolean {
    return this.frames._mdf
  }
  get firstTime(): number {
    return this.frames.firstTime
  }
  get lastTime(): number {
    return this.frames.lastTime
  }
  getValue(frame: number): void {
    this.frames.getValue(frame)
  }
  valueAt(frame: number): number {
    return this.frames.valueAt(frame)[0] ?? 0
  }
}
