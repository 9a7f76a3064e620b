import { isKeyframed } from './keyframe-track.ts'
import type { AssetData, LayerData, LottieData } from './lottie-data.ts'
import { MAX_POINTS } from './shape-path.ts'
import { getAssets } from './tools.ts'

// Limits for the size and content of an animation. A file that exceeds them is refused, since it could block the
// window.
const MAX_SIDE = 4096
const MAX_DEPTH = 16
const MAX_LAYERS = 1000
const MAX_MATTES = 100
const MAX_NUMBERS = 300_000
/**
 * The player stores roughly this many numbers for each point of a star. They count towards `MAX_NUMBERS`, since a tiny
 * file can describe many points.
 */
const NUMBERS_A_POINT = 10

/** Thrown if the player can't show a file. The message says why. */
export class UnfitAnimation extends Error {
  override readonly name = 'UnfitAnimation'
}

/**
 * Checks the content of an animation file, and copies the layers of each composition to every place that uses it.
 * Throws `UnfitAnimation` if the player can't show the file.
 */
export function completeData(data: unknown): LottieData {
  const { w, h, fr, ip, op, layers, assets = [] } = (data ?? {}) as Partial<LottieData>
  const isSide = (side: unknown) => isNumberIn(side, 1, MAX_SIDE)
  if (!isSide(w) || !isSide(h)) refuse('no size that can be drawn')
  if (!isNumberIn(fr, 0.01, 1000)) refuse('no frame rate')
  if (!isNumberIn(ip, -1e6, 1e6) || !isNumberIn(op, ip!, 1e6)) refuse('no length')
  if (!Array.isArray(layers) || layers.length === 0) refuse('no layers')
  if (!Array.isArray(assets)) refuse('no list of assets')
  countAll(data)
  return { ...(data as LottieData), layers: completeLayers(layers!, assets) }
}

/** Copies the layers of a composition from the file's assets into each place where the composition is used. */
const completeLayers = (layers: readonly LayerData[], assets: readonly AssetData[]) =>
  new Completion(assets).complete(layers, [])

function refuse(why: string): never {
  throw new UnfitAnimation(`The animation has ${why}`)
}

const isNumberIn = (value: unknown, low: number, high: number): value is number =>
  typeof value === 'number' && value >= low && value <= high

/**
 * An animation can use the same composition in several places. This class puts the layers of the composition into each
 * of these places.
 */
class Completion {
  private readonly assets: readonly AssetData[]
  private count = 0
  private mattes = 0
  private numbers = 0
  private readonly known = new Map<LayerData, number>()

  constructor(assets: readonly AssetData[]) {
    this.assets = assets
  }

  complete(layers: readonly LayerData[], path: readonly string[]): readonly LayerData[] {
    if (path.length > MAX_DEPTH) refuse('too many compositions inside one another')
    this.count += layers.length
    if (this.count > MAX_LAYERS) refuse('too many layers')
    this.mattes += layers.filter(({ tt }) => tt === 1).length
    if (this.mattes > MAX_MATTES) refuse('too many mattes')
    checkParents(layers)
    return layers.map(layer => {
      this.numbers += this.numbersOf(layer)
      if (this.numbers > MAX_NUMBERS) refuse('too much content')
      if (layer.ty !== 0) return layer
      const id = layer.refId ?? ''
      if (path.includes(id)) refuse('a composition that contains itself')
      const inner = getAssets(id, this.assets)?.layers ?? []
      return { ...layer, layers: this.complete(inner, [...path, id]) }
    })
  }

  private numbersOf(layer: LayerData): number {
    const known = this.known.get(layer) ?? countAll(layer) + checkShapes(layer.shapes) * NUMBERS_A_POINT
    this.known.set(layer, known)
    return known
  }
}

function checkParents(layers: readonly LayerData[]): void {
  // If several layers have the same number, a `parent` with this number means the uppermost of them.
  const parents = new Map(layers.map(({ ind, parent }, place) => [ind ?? place, parent] as const).reverse())
  for (const start of parents.keys()) {
    const seen = new Set<number>()
    for (let ind: number | undefined = start; ind !== undefined; ind = parents.get(ind)) {
      if (seen.has(ind)) refuse('layers that are each other’s parent')
      seen.add(ind)
    }
  }
}

/** Returns how many points all stars in the drawing have together. */
function checkShapes(shapes: LayerData['shapes'], depth = 0): number {
  if (depth > MAX_DEPTH) refuse('too many groups inside one another')
  let points = 0
  for (const item of shapes ?? []) {
    if (item.ty === 'gr') points += checkShapes(item.it, depth + 1)
    if (item.ty !== 'sr') continue
    const k: unknown = item['pt']?.k
    const values = isKeyframed(k) ? k.flatMap(({ s, e }) => [s, e]).flat() : [k]
    const most = Math.max(...values.map(value => Number(value ?? 0)))
    if (most > MAX_POINTS) refuse('a star with too many points')
    points += most
  }
  return points
}

/** Counts all values in the data, and refuses more than any reasonable animation has. */
function countAll(data: unknown): number {
  let count = 0
  const open = [data]
  while (open.length > 0) {
    const value = open.pop()
    if (++count > MAX_NUMBERS) refuse('too much content')
    if (typeof value === 'object' && value !== null)
      for (const entry of Object.values(value)) open.push(entry)
  }
  return count
}

export const DataManager = { completeData, completeLayers, checkShapes }
