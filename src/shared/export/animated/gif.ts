import { GIFEncoder, quantize } from 'gifenc'
import { joinBytes } from '../../bytes.ts'

export interface Picture {
  width: number
  height: number
  /** Straight RGBA. */
  pixels: Uint8ClampedArray<ArrayBuffer>
}
/** The frames of an export one by one, each until the next is asked for; null once there are no more to be had. */
export interface Frames {
  count: number
  at(index: number): Promise<Picture | null>
}

/** The last place of the palette shows what lies behind. */
const CLEAR = 255
/** Nobody sees colours that are this far apart: the mean of the squares. */
const WELL_FITTING = 20
const SAMPLED_FRAMES = 10
const SAMPLED_PIXELS = 40_000

/** Players count in hundredths of a second, and take shorter ones than two for ten. */
export const MOST_GIF_FPS = 50

/** In milliseconds: each frame ends where the hundredth nearest to its own end lies. */
export const gifDelay = (frame: number, fps: number): number =>
  10 * (Math.round(((frame + 1) * 100) / fps) - Math.round((frame * 100) / fps))

/**
 * Frames share one palette, so that still areas don't flicker; those that it fits badly, such as photos that fade, bring
 * their own. What is more than half transparent stays so.
 */
export async function encodeGif(
  frames: Frames,
  { fps, loop }: { fps: number; loop: boolean },
  onFrame: (done: number) => void = () => {},
): Promise<Uint8Array | null> {
  const common = await paletteOf(frames)
  if (!common) return null
  const gif = GIFEncoder()
  const indexOf = lookUp(common)
  let first = common
  for (let i = 0; i < frames.count; i++) {
    const frame = await frames.at(i)
    if (!frame) return null
    let fit = fitTo(common, indexOf, frame)
    if (fit.apart > WELL_FITTING) {
      const palette = quantized(sampled(frame))
      const own = fitTo(palette, lookUp(palette), frame)
      if (own.apart < fit.apart / 2) fit = own
    }
    const { palette, indices } = fit
    if (i === 0) first = palette
    gif.writeFrame(indices, frame.width, frame.height, {
      // the first one's is that of all frames without
      ...((i === 0 || palette !== first) && {
        palette: [...palette, ...Array(256 - palette.length).fill([0, 0, 0])],
      }),
      delay: gifDelay(i, fps),
      repeat: loop ? 0 : -1,
      transparent: true,
      transparentIndex: CLEAR,
      // each frame starts from nothing
      dispose: 2,
    })
    onFrame(i + 1)
  }
  gif.finish()
  return gif.bytes()
}

/** A picture in the colours of a palette, and how far these are from its own: the mean of the squares. */
function fitTo(palette: number[][], indexOf: ReturnType<typeof lookUp>, { pixels }: Picture) {
  const indices = new Uint8Array(pixels.length / 4).fill(CLEAR)
  let [sum, seen] = [0, 0]
  for (let at = 0; at < indices.length; at++) {
    if (pixels[at * 4 + 3]! < 128) continue
    const [r, g, b] = [pixels[at * 4]!, pixels[at * 4 + 1]!, pixels[at * 4 + 2]!]
    const index = indexOf(r, g, b)
    const near = palette[index]!
    indices[at] = index
    sum += (near[0]! - r) ** 2 + (near[1]! - g) ** 2 + (near[2]! - b) ** 2
    seen++
  }
  return { palette, indices, apart: sum / (seen || 1) }
}

/**
 * The place of the nearest colour. Colours are looked up whole: were near ones taken together, the first pixel of an edge
 * would decide for an area beside it, in one frame so and in the next otherwise.
 */
export function lookUp(palette: readonly number[][]): (r: number, g: number, b: number) => number {
  /** By colour, one more than its place; 0: not looked up yet. */
  const known = new Uint8Array(1 << 24)
  const [reds, greens, blues] = [0, 1, 2].map((part) => Int32Array.from(palette, (each) => each[part]!))
  return (r, g, b) => {
    const color = (r << 16) | (g << 8) | b
    if (!known[color]) {
      let least = Number.POSITIVE_INFINITY
      for (let i = 0; i < palette.length; i++) {
        const red = reds![i]! - r
        const green = greens![i]! - g
        const blue = blues![i]! - b
        const apart = red * red + green * green + blue * blue
        if (apart >= least) continue
        least = apart
        known[color] = i + 1
      }
    }
    return known[color]! - 1
  }
}

async function paletteOf(frames: Frames): Promise<number[][] | null> {
  const colors: Uint8Array[] = []
  const times = Math.min(SAMPLED_FRAMES, frames.count)
  for (let i = 0; i < times; i++) {
    const frame = await frames.at(Math.floor((i * frames.count) / times))
    if (!frame) return null
    colors.push(sampled(frame))
  }
  return quantized(joinBytes(colors))
}

/** Some of a picture's colours that can be seen. */
function sampled({ pixels }: Picture): Uint8Array {
  const step = Math.max(1, Math.floor(pixels.length / 4 / SAMPLED_PIXELS)) * 4
  const colors = new Uint8Array(Math.ceil(pixels.length / step) * 4).fill(255)
  let end = 0
  for (let at = 0; at < pixels.length; at += step) {
    if (pixels[at + 3]! < 128) continue
    colors.set(pixels.subarray(at, at + 3), end)
    end += 4
  }
  return colors.subarray(0, end)
}

/** The library reads whole buffers: a part has to be one of its own. */
const quantized = (colors: Uint8Array): number[][] =>
  colors.length ? quantize(colors.slice(), CLEAR) : [[0, 0, 0]]
