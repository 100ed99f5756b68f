import { blankImage, copyImage, cropImage, type PixelImage, type Rect } from '../pixels/pixel-image.ts'
import { bilinearSamplePositions, resizeImage } from '../pixels/resize.ts'
import { imageFromTensor, imageToTensor, type RunModel } from './tensors.ts'

const BOOST_SCALE = 4
const TILE_SIZE = 128
const TILE_OVERLAP = 16
const MAX_OUTPUT = 4096
/** The models only accept images whose width and height are multiples of this number of pixels. */
const INPUT_MULTIPLE = 8

/**
 * Returns the positions at which the tiles along one side of the image begin. The last tile ends at the edge of the
 * image.
 */
function tileStarts(length: number, tileSize: number, overlap: number): number[] {
  const list = [0]
  while (list.at(-1)! + tileSize < length)
    list.push(Math.min(list.at(-1)! + tileSize - overlap, length - tileSize))
  return list
}

export const overlappingTilesOf = (
  width: number,
  height: number,
  tileSize = TILE_SIZE,
  overlap = TILE_OVERLAP,
): Rect[] =>
  tileStarts(height, tileSize, overlap).flatMap((y) =>
    tileStarts(width, tileSize, overlap).map((x) => ({
      x,
      y,
      width: Math.min(tileSize, width),
      height: Math.min(tileSize, height),
    })),
  )

/**
 * Returns the size to which an image must be reduced before it is boosted. The longest side of the result is then at
 * most `maxOutputSide`.
 */
export function inputSizeForBoost(
  width: number,
  height: number,
  scale = BOOST_SCALE,
  maxOutputSide = MAX_OUTPUT,
) {
  const long = Math.max(width, height) * scale
  if (long <= maxOutputSide) return { width, height }
  const k = maxOutputSide / long
  return { width: Math.max(1, Math.floor(width * k)), height: Math.max(1, Math.floor(height * k)) }
}

/**
 * Returns the weight of a tile at its pixel `x`. Towards a side where a neighbouring tile overlaps, the weight
 * decreases, so that the tiles blend into each other.
 */
const tileWeight = (x: number, w: number, ramp: number, lo: boolean, hi: boolean): number =>
  Math.min(1, lo && x < ramp ? (x + 0.5) / ramp : 1, hi && x >= w - ramp ? (w - x - 0.5) / ramp : 1)

/** Extends a tile to a size that the models accept. The added pixels mirror its last columns and rows. */
function padByMirroring(tile: PixelImage): PixelImage {
  const width = Math.ceil(tile.width / INPUT_MULTIPLE) * INPUT_MULTIPLE
  const height = Math.ceil(tile.height / INPUT_MULTIPLE) * INPUT_MULTIPLE
  if (width === tile.width && height === tile.height) return tile
  const out = blankImage(width, height)
  const back = (at: number, length: number) => (at < length ? at : Math.max(0, 2 * length - 1 - at))
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = (back(y, tile.height) * tile.width + back(x, tile.width)) * 4
      out.data.set(tile.data.subarray(from, from + 4), (y * width + x) * 4)
    }
  }
  return out
}

/**
 * Enlarges a tile four times. `model` is Swin2SR or the upscaler that ships with the application; both have the same
 * inputs and outputs.
 */
async function upscaleTile(tile: PixelImage, model: string, runModel: RunModel): Promise<PixelImage> {
  const whole = padByMirroring(tile)
  const [output] = await runModel(model, [
    { data: imageToTensor(whole), dims: [1, 3, whole.height, whole.width] },
  ])
  const [width, height] = [whole.width * BOOST_SCALE, whole.height * BOOST_SCALE]
  if (output?.dims.at(-1) !== width || output.dims.at(-2) !== height)
    throw new Error('The resolution model answered an unexpected shape.')
  const large = imageFromTensor(output.data, width, height, 255)
  return cropImage(large, { x: 0, y: 0, width: tile.width * BOOST_SCALE, height: tile.height * BOOST_SCALE })
}

/**
 * `bleedEdgeColors` spreads the colours of visible pixels this many pixels outwards. That is enough to keep hidden
 * colours out of the edges.
 */
const EDGE_SPREAD = 4

/**
 * Gives transparent pixels the colours of their visible neighbours. The model ignores alpha, so the hidden colours
 * would otherwise show along edges.
 */
function bleedEdgeColors(image: PixelImage): PixelImage {
  const { width, height } = image
  const out = fillTransparentPixels(image)
  const known = Uint8Array.from({ length: width * height }, (_, i) => (image.data[i * 4 + 3] ? 1 : 0))
  for (let round = 0; round < EDGE_SPREAD; round++) {
    const reached: number[] = []
    for (let y = 0, i = 0; y < height; y++) {
      for (let x = 0; x < width; x++, i++) {
        if (known[i]) continue
        let [r, g, b, count] = [0, 0, 0, 0]
        for (let ny = Math.max(0, y - 1); ny <= Math.min(height - 1, y + 1); ny++) {
          for (let nx = Math.max(0, x - 1); nx <= Math.min(width - 1, x + 1); nx++) {
            const n = ny * width + nx
            if (!known[n]) continue
            r += out.data[n * 4]!
            g += out.data[n * 4 + 1]!
            b += out.data[n * 4 + 2]!
            count++
          }
        }
        if (count === 0) continue
        out.data.set([r / count, g / count, b / count], i * 4)
        reached.push(i)
      }
    }
    for (const i of reached) known[i] = 1
  }
  return out
}

/**
 * Gives each transparent pixel the average colour of its surroundings, even if the nearest visible pixel is far away.
 */
function fillTransparentPixels(image: PixelImage): PixelImage {
  const { width, height, data } = image
  if (width === 1 && height === 1) return copyImage(image)
  const small = fillTransparentPixels(resizeImage(image, Math.ceil(width / 2), Math.ceil(height / 2)))
  const around = {
    x: bilinearSamplePositions(small.width, width),
    y: bilinearSamplePositions(small.height, height),
  }
  const out = copyImage(image)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4
      if (data[at + 3] !== 0) continue
      const from = (around.y.low[y]! * small.width + around.x.low[x]!) * 4
      out.data.set(small.data.subarray(from, from + 3), at)
    }
  }
  return out
}

/**
 * Returns an image's alpha channel as shades of grey. The model can then enlarge it too, which makes its edges as sharp
 * as those of the colours.
 */
function alphaAsGrey({ width, height, data }: PixelImage): PixelImage {
  const grey = blankImage(width, height)
  for (let i = 0; i < data.length; i += 4) grey.data.set([data[i + 3]!, data[i + 3]!, data[i + 3]!, 255], i)
  return grey
}

/** Enlarges a tile's alpha channel. If alpha is the same everywhere, returns just this value. */
async function upscaleAlpha(
  tile: PixelImage,
  model: string,
  runModel: RunModel,
): Promise<PixelImage | number> {
  const first = tile.data[3]!
  const plain = tile.data.every((value, i) => i % 4 !== 3 || value === first)
  return plain ? first : upscaleTile(alphaAsGrey(tile), model, runModel)
}

/** Colour values that differ by no more than this look the same. */
const INVISIBLE_DIFFERENCE = 2

/**
 * Whether a tile has a single colour or is completely transparent, such as a plain background or the surroundings of a
 * cut-out subject.
 */
function isUniformTile({ data }: PixelImage): boolean {
  const least = [255, 255, 255, 255]
  const most = [0, 0, 0, 0]
  for (const [i, value] of data.entries()) {
    const k = i % 4
    if (value < least[k]!) least[k] = value
    if (value > most[k]!) most[k] = value
  }
  return most[3] === 0 || most.every((value, k) => value - least[k]! <= INVISIBLE_DIFFERENCE)
}

/** Makes all pixels opaque, as in the results of the model. The real alpha values are added later. */
function makeOpaque(image: PixelImage): PixelImage {
  const out = copyImage(image)
  for (let i = 3; i < out.data.length; i += 4) out.data[i] = 255
  return out
}

export interface BoostOptions {
  model: string
  run: RunModel
  signal: AbortSignal
  onTile: (done: number, total: number) => void
}

/**
 * Enlarges an image four times, or to `maxSize` if that is smaller. This is done tile by tile. Each tile is reduced to
 * the final size at once, because a large photo would otherwise take gigabytes of memory.
 */
export async function upscaleImage(
  image: PixelImage,
  options: BoostOptions,
  maxSize = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY },
): Promise<PixelImage> {
  const { width, height } = image
  const clear = image.data.some((value, i) => i % 4 === 3 && value < 255)
  const seen = clear ? bleedEdgeColors(image) : image
  const tiles = overlappingTilesOf(width, height)
  const [W, H] = [
    Math.min(maxSize.width, width * BOOST_SCALE),
    Math.min(maxSize.height, height * BOOST_SCALE),
  ]
  const columns = downsamplingWeights(width * BOOST_SCALE, W)
  const rows = downsamplingWeights(height * BOOST_SCALE, H)
  const across = tileBlendWeights(width)
  const down = tileBlendWeights(height)
  const channels = clear ? 4 : 3
  /**
   * For each colour value, the weighted sum of all tiles that cover the pixel. Multiplied by 256, to keep fractions.
   */
  const sums = new Uint16Array(W * H * channels)
  for (const [done, rect] of tiles.entries()) {
    options.signal.throwIfAborted()
    const [tile, own] = [cropImage(seen, rect), cropImage(image, rect)]
    // On a plain tile, the model would take seconds without adding any detail.
    const large = isUniformTile(own)
      ? resizeImage(makeOpaque(tile), tile.width * BOOST_SCALE, tile.height * BOOST_SCALE)
      : await upscaleTile(tile, options.model, options.run)
    const alpha = clear ? await upscaleAlpha(own, options.model, options.run) : 255
    const [wx, wy] = [across.get(rect.x)!, down.get(rect.y)!]
    const add = (from: number, to: number, share: number) => {
      for (let k = 0; k < 3; k++) sums[to + k]! += large.data[from + k]! * share + 0.5
      if (clear) sums[to + 3]! += (typeof alpha === 'number' ? alpha : alpha.data[from]!) * share + 0.5
    }
    for (let y = 0; y < large.height; y++) {
      const [row, above, below] = [rows.at, rows.first, rows.next].map(
        (list) => list[rect.y * BOOST_SCALE + y]!,
      )
      for (let x = 0; x < large.width; x++) {
        const share = wx[x]! * wy[y]! * 256
        const from = (y * large.width + x) * 4
        const column = rect.x * BOOST_SCALE + x
        const [left, right] = [columns.first[column]! * share, columns.next[column]! * share]
        const to = (row! * W + columns.at[column]!) * channels
        add(from, to, left * above!)
        if (right) add(from, to + channels, right * above!)
        if (!below) continue
        add(from, to + W * channels, left * below)
        if (right) add(from, to + (W + 1) * channels, right * below)
      }
    }
    options.onTile(done + 1, tiles.length)
  }
  options.signal.throwIfAborted()
  const out = blankImage(W, H)
  for (let i = 0; i < W * H; i++) {
    for (let k = 0; k < channels; k++) out.data[i * 4 + k] = (sums[i * channels + k]! + 127) >> 8
    if (!clear) out.data[i * 4 + 3] = 255
  }
  return out
}

/**
 * Calculates how to reduce a row or column of `sourceLength` pixels to `targetLength` pixels. Each original pixel
 * contributes to one or two new pixels: to the one at index `at` with the weight `first`, and to the next one with the
 * weight `next`.
 */
function downsamplingWeights(sourceLength: number, targetLength: number) {
  const at = new Int32Array(sourceLength)
  const first = new Float32Array(sourceLength)
  const next = new Float32Array(sourceLength)
  for (let i = 0; i < sourceLength; i++) {
    at[i] = Math.floor((i * targetLength) / sourceLength)
    // Ignore rounding errors where a pixel ends exactly at the border of the next one.
    const over = ((i + 1) * targetLength) / sourceLength - at[i]! - 1
    next[i] = over > 1e-6 ? over : 0
    first[i] = targetLength / sourceLength - next[i]!
  }
  return { at, first, next }
}

/**
 * Returns the weights for blending overlapping tiles along one side of the image. Each key is the start of a tile, and
 * its array has a weight for each pixel of the enlarged tile. Where tiles overlap, their weights add up to 1.
 */
function tileBlendWeights(sideLength: number): Map<number, Float32Array> {
  const list = tileStarts(sideLength, TILE_SIZE, TILE_OVERLAP)
  const size = Math.min(TILE_SIZE, sideLength) * BOOST_SCALE
  const sums = new Float32Array(sideLength * BOOST_SCALE)
  const weights = list.map((start, i) => {
    const own = Float32Array.from({ length: size }, (_, x) =>
      tileWeight(x, size, TILE_OVERLAP * BOOST_SCALE, i > 0, i < list.length - 1),
    )
    for (const [x, value] of own.entries()) sums[start * BOOST_SCALE + x]! += value
    return own
  })
  return new Map(
    list.map((start, i) => [start, weights[i]!.map((value, x) => value / sums[start * BOOST_SCALE + x]!)]),
  )
}
