import { GIFEncoder, quantize } from 'gifenc'
import { joinBytes } from '../../bytes.ts'

export interface GifFrame {
  width: number
  height: number
  /** Four bytes for each pixel: red, green, blue and alpha. Colours aren't premultiplied. */
  pixels: Uint8ClampedArray<ArrayBuffer>
}
/**
 * The frames of an export. A frame is valid only until the next is requested. `at` returns null if the export was
 * stopped.
 */
export interface GifFrames {
  count: number
  at(index: number): Promise<GifFrame | null>
}

/** The index for transparent pixels, which is the last one of the palette. */
const TRANSPARENT_INDEX = 255
/**
 * The largest difference between a frame's colours and the palette's that is still invisible, as the mean of the
 * squared differences.
 */
const MAX_INVISIBLE_DIFFERENCE = 20
/** The number of frames from which the common palette is computed. */
const SAMPLED_FRAMES = 10
/** About how many pixels of each frame are used to compute a palette. */
const SAMPLED_PIXELS = 40_000

/**
 * The highest frame rate for GIFs. It shows each frame for two hundredths of a second. Players slow down shorter frames
 * to ten hundredths.
 */
export const MAX_GIF_FPS = 50

/**
 * Returns how long a frame is shown, in milliseconds. It ends at the hundredth of a second that is nearest to its exact
 * end, so that rounding errors don't add up.
 */
export const gifDelayMs = (frame: number, fps: number): number =>
  10 * (Math.round(((frame + 1) * 100) / fps) - Math.round((frame * 100) / fps))

/**
 * Encodes frames as a GIF. Returns null if the export was stopped. All frames share a palette, so that still areas
 * don't flicker. Only a frame with very different colours, such as a frame of a fading photo, gets a separate palette.
 * Pixels that are more than half transparent become fully transparent.
 */
export async function encodeGif(
  frames: GifFrames,
  { fps, loop }: { fps: number; loop: boolean },
  onFrame: (done: number) => void = () => {},
): Promise<Uint8Array | null> {
  const common = await computeCommonPalette(frames)
  if (!common) return null
  const gif = GIFEncoder()
  const indexOf = createColorLookup(common)
  let first = common
  for (let i = 0; i < frames.count; i++) {
    const frame = await frames.at(i)
    if (!frame) return null
    let fit = quantizeToPalette(common, indexOf, frame)
    if (fit.apart > MAX_INVISIBLE_DIFFERENCE) {
      const palette = computePalette(sampleColors(frame))
      const own = quantizeToPalette(palette, createColorLookup(palette), frame)
      if (own.apart < fit.apart / 2) fit = own
    }
    const { palette, indices } = fit
    if (i === 0) first = palette
    gif.writeFrame(indices, frame.width, frame.height, {
      // frames without a palette use that of the first frame
      ...((i === 0 || palette !== first) && {
        palette: [...palette, ...Array(256 - palette.length).fill([0, 0, 0])],
      }),
      delay: gifDelayMs(i, fps),
      repeat: loop ? 0 : -1,
      transparent: true,
      transparentIndex: TRANSPARENT_INDEX,
      // clears the image before the next frame is drawn
      dispose: 2,
    })
    onFrame(i + 1)
  }
  gif.finish()
  return gif.bytes()
}

/**
 * Replaces each colour of an image by the most similar one in a palette. `apart` is the mean squared difference between
 * the old and the new colours.
 */
function quantizeToPalette(
  palette: number[][],
  findColorIndex: ReturnType<typeof createColorLookup>,
  { pixels }: GifFrame,
) {
  const indices = new Uint8Array(pixels.length / 4).fill(TRANSPARENT_INDEX)
  let [sum, seen] = [0, 0]
  for (let at = 0; at < indices.length; at++) {
    if (pixels[at * 4 + 3]! < 128) continue
    const [r, g, b] = [pixels[at * 4]!, pixels[at * 4 + 1]!, pixels[at * 4 + 2]!]
    const index = findColorIndex(r, g, b)
    const near = palette[index]!
    indices[at] = index
    sum += (near[0]! - r) ** 2 + (near[1]! - g) ** 2 + (near[2]! - b) ** 2
    seen++
  }
  return { palette, indices, apart: sum / (seen || 1) }
}

/**
 * Returns a function that finds the index of the nearest colour in a palette. Every colour is looked up separately,
 * because similar colours must not share a result. Otherwise the first pixel of an edge would determine the colour of
 * the area next to it, and that area would flicker.
 */
export function createColorLookup(palette: readonly number[][]): (r: number, g: number, b: number) => number {
  /** The palette's index for each colour, plus one. 0 means that the colour wasn't looked up yet. */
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

async function computeCommonPalette(frames: GifFrames): Promise<number[][] | null> {
  const colors: Uint8Array[] = []
  const times = Math.min(SAMPLED_FRAMES, frames.count)
  for (let i = 0; i < times; i++) {
    const frame = await frames.at(Math.floor((i * frames.count) / times))
    if (!frame) return null
    colors.push(sampleColors(frame))
  }
  return computePalette(joinBytes(colors))
}

/** Returns a sample of an image's visible colours. */
function sampleColors({ pixels }: GifFrame): Uint8Array {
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

/**
 * Computes a palette for these colours. They are copied first, because the library would otherwise read the whole
 * buffer that the array is part of.
 */
const computePalette = (colors: Uint8Array): number[][] =>
  colors.length ? quantize(colors.slice(), TRANSPARENT_INDEX) : [[0, 0, 0]]
