import { blank, copy, crop, type PixelImage, type Rect } from '../pixels/picture.ts'
import { resize, samples } from '../pixels/resize.ts'
import { fromChw, type RunModel, toChw } from './tensors.ts'

const SCALE = 4
const TILE = 128
const OVERLAP = 16
const MAX_OUTPUT = 4096
/** Sides that the models take. */
const STEP = 8

/** Where tiles begin along a side: the last one ends with it. */
function starts(length: number, tile: number, overlap: number): number[] {
  const list = [0]
  while (list.at(-1)! + tile < length) list.push(Math.min(list.at(-1)! + tile - overlap, length - tile))
  return list
}

export const tilePlan = (width: number, height: number, tile = TILE, overlap = OVERLAP): Rect[] =>
  starts(height, tile, overlap).flatMap((y) =>
    starts(width, tile, overlap).map((x) => ({
      x,
      y,
      width: Math.min(tile, width),
      height: Math.min(tile, height),
    })),
  )

/** The size whose result isn't longer than `cap`. */
export function boostInputSize(width: number, height: number, scale = SCALE, cap = MAX_OUTPUT) {
  const long = Math.max(width, height) * scale
  if (long <= cap) return { width, height }
  const k = cap / long
  return { width: Math.max(1, Math.floor(width * k)), height: Math.max(1, Math.floor(height * k)) }
}

/** A tile counts less towards sides where it has a neighbour. */
const weight = (x: number, w: number, ramp: number, lo: boolean, hi: boolean): number =>
  Math.min(1, lo && x < ramp ? (x + 0.5) / ramp : 1, hi && x >= w - ramp ? (w - x - 0.5) / ramp : 1)

/** Repeats the last columns and rows backwards until the model takes it. */
function extended(tile: PixelImage): PixelImage {
  const width = Math.ceil(tile.width / STEP) * STEP
  const height = Math.ceil(tile.height / STEP) * STEP
  if (width === tile.width && height === tile.height) return tile
  const out = blank(width, height)
  const back = (at: number, length: number) => (at < length ? at : Math.max(0, 2 * length - 1 - at))
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = (back(y, tile.height) * tile.width + back(x, tile.width)) * 4
      out.data.set(tile.data.subarray(from, from + 4), (y * width + x) * 4)
    }
  }
  return out
}

/** `model` is Swin2SR or the upscaler that ships with the application: both take and give the same. */
async function upscaleTile(tile: PixelImage, model: string, run: RunModel): Promise<PixelImage> {
  const whole = extended(tile)
  const [output] = await run(model, [{ data: toChw(whole), dims: [1, 3, whole.height, whole.width] }])
  const [width, height] = [whole.width * SCALE, whole.height * SCALE]
  if (output?.dims.at(-1) !== width || output.dims.at(-2) !== height)
    throw new Error('The resolution model answered an unexpected shape.')
  const large = fromChw(output.data, width, height, 255)
  return crop(large, { x: 0, y: 0, width: tile.width * SCALE, height: tile.height * SCALE })
}

/** So far colours creep out one pixel after the other: the edge takes up no others. */
const CREEP = 4

/** The model sees no alpha, and what lies under clear pixels would leak into their neighbours: they take theirs. */
function bled(image: PixelImage): PixelImage {
  const { width, height } = image
  const out = spread(image)
  const known = Uint8Array.from({ length: width * height }, (_, i) => (image.data[i * 4 + 3] ? 1 : 0))
  for (let round = 0; round < CREEP; round++) {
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

/** Every clear pixel gets the colour of what lies around it, however far away. */
function spread(image: PixelImage): PixelImage {
  const { width, height, data } = image
  if (width === 1 && height === 1) return copy(image)
  const small = spread(resize(image, Math.ceil(width / 2), Math.ceil(height / 2)))
  const around = { x: samples(small.width, width), y: samples(small.height, height) }
  const out = copy(image)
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

/** Alpha as a grey picture: its edges become as sharp as those of colours. */
function alphaOf({ width, height, data }: PixelImage): PixelImage {
  const grey = blank(width, height)
  for (let i = 0; i < data.length; i += 4) grey.data.set([data[i + 3]!, data[i + 3]!, data[i + 3]!, 255], i)
  return grey
}

/** One value for a tile without an edge. */
async function largeAlpha(tile: PixelImage, model: string, run: RunModel): Promise<PixelImage | number> {
  const first = tile.data[3]!
  const plain = tile.data.every((value, i) => i % 4 !== 3 || value === first)
  return plain ? first : upscaleTile(alphaOf(tile), model, run)
}

/** Steps of a colour that nobody sees. */
const SAME = 2

/** Whether a tile holds no more than its colour: a plain background, or what was cut away. */
function isPlain({ data }: PixelImage): boolean {
  const least = [255, 255, 255, 255]
  const most = [0, 0, 0, 0]
  for (const [i, value] of data.entries()) {
    const k = i % 4
    if (value < least[k]!) least[k] = value
    if (value > most[k]!) most[k] = value
  }
  return most[3] === 0 || most.every((value, k) => value - least[k]! <= SAME)
}

/** As the model answers: what lies under clear pixels counts until alpha is put back. */
function opaque(image: PixelImage): PixelImage {
  const out = copy(image)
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
 * One pass: four times the size, tile by tile, or less where `size` is smaller. Each tile is shrunk as it comes: the whole
 * of a large photo would take gigabytes.
 */
export async function boost(
  image: PixelImage,
  options: BoostOptions,
  size = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY },
): Promise<PixelImage> {
  const { width, height } = image
  const clear = image.data.some((value, i) => i % 4 === 3 && value < 255)
  const seen = clear ? bled(image) : image
  const tiles = tilePlan(width, height)
  const [W, H] = [Math.min(size.width, width * SCALE), Math.min(size.height, height * SCALE)]
  const columns = shrunk(width * SCALE, W)
  const rows = shrunk(height * SCALE, H)
  const across = shares(width)
  const down = shares(height)
  const channels = clear ? 4 : 3
  /** In 1/256 of a step. */
  const sums = new Uint16Array(W * H * channels)
  for (const [done, rect] of tiles.entries()) {
    options.signal.throwIfAborted()
    const [tile, own] = [crop(seen, rect), crop(image, rect)]
    // the model would take seconds and bring nothing out
    const large = isPlain(own)
      ? resize(opaque(tile), tile.width * SCALE, tile.height * SCALE)
      : await upscaleTile(tile, options.model, options.run)
    const alpha = clear ? await largeAlpha(own, options.model, options.run) : 255
    const [wx, wy] = [across.get(rect.x)!, down.get(rect.y)!]
    const add = (from: number, to: number, share: number) => {
      for (let k = 0; k < 3; k++) sums[to + k]! += large.data[from + k]! * share + 0.5
      if (clear) sums[to + 3]! += (typeof alpha === 'number' ? alpha : alpha.data[from]!) * share + 0.5
    }
    for (let y = 0; y < large.height; y++) {
      const [row, above, below] = [rows.at, rows.first, rows.next].map((list) => list[rect.y * SCALE + y]!)
      for (let x = 0; x < large.width; x++) {
        const share = wx[x]! * wy[y]! * 256
        const from = (y * large.width + x) * 4
        const column = rect.x * SCALE + x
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
  const out = blank(W, H)
  for (let i = 0; i < W * H; i++) {
    for (let k = 0; k < channels; k++) out.data[i * 4 + k] = (sums[i * channels + k]! + 127) >> 8
    if (!clear) out.data[i * 4 + 3] = 255
  }
  return out
}

/** Which pixel of a shorter axis each of a longer one falls into, and how much of it that and the next one take. */
function shrunk(from: number, to: number) {
  const at = new Int32Array(from)
  const first = new Float32Array(from)
  const next = new Float32Array(from)
  for (let i = 0; i < from; i++) {
    at[i] = Math.floor((i * to) / from)
    // whole pixels may miss their edge by a hair
    const over = ((i + 1) * to) / from - at[i]! - 1
    next[i] = over > 1e-6 ? over : 0
    first[i] = to / from - next[i]!
  }
  return { at, first, next }
}

/** For each tile of an axis, by its start: how much of each of its large pixels comes from it. */
function shares(length: number): Map<number, Float32Array> {
  const list = starts(length, TILE, OVERLAP)
  const size = Math.min(TILE, length) * SCALE
  const sums = new Float32Array(length * SCALE)
  const weights = list.map((start, i) => {
    const own = Float32Array.from({ length: size }, (_, x) =>
      weight(x, size, OVERLAP * SCALE, i > 0, i < list.length - 1),
    )
    for (const [x, value] of own.entries()) sums[start * SCALE + x]! += value
    return own
  })
  return new Map(
    list.map((start, i) => [start, weights[i]!.map((value, x) => value / sums[start * SCALE + x]!)]),
  )
}
