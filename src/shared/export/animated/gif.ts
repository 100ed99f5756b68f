import { GIFEncoder, quantize } from 'gifenc'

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
const SAMPLED_FRAMES = 10
const SAMPLED_PIXELS = 40_000

/** Players count in hundredths of a second, and take shorter ones than two for ten. */
export const MOST_GIF_FPS = 50

/** In milliseconds: each frame ends where the hundredth nearest to its own end lies. */
export const gifDelay = (frame: number, fps: number): number =>
  10 * (Math.round(((frame + 1) * 100) / fps) - Math.round((frame * 100) / fps))

/** All frames share one palette; what is more than half transparent stays so. */
export async function encodeGif(
  frames: Frames,
  { fps, loop }: { fps: number; loop: boolean },
  onFrame: (done: number) => void = () => {},
): Promise<Uint8Array | null> {
  const palette = await paletteOf(frames)
  if (!palette) return null
  const gif = GIFEncoder()
  const indexOf = lookUp(palette)
  for (let i = 0; i < frames.count; i++) {
    const frame = await frames.at(i)
    if (!frame) return null
    const { pixels } = frame
    const indices = new Uint8Array(pixels.length / 4)
    for (let at = 0; at < indices.length; at++) {
      const [r, g, b] = [pixels[at * 4]!, pixels[at * 4 + 1]!, pixels[at * 4 + 2]!]
      indices[at] = pixels[at * 4 + 3]! < 128 ? CLEAR : indexOf(r, g, b)
    }
    gif.writeFrame(indices, frame.width, frame.height, {
      ...(i === 0 && { palette: [...palette, ...Array(256 - palette.length).fill([0, 0, 0])] }),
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

/**
 * The place of the nearest colour. Colours are looked up whole: were near ones taken together, the first pixel of an edge
 * would decide for an area beside it, in one frame so and in the next otherwise.
 */
export function lookUp(palette: readonly number[][]): (r: number, g: number, b: number) => number {
  /** By colour, one more than its place; 0: not looked up yet. */
  const known = new Uint8Array(1 << 24)
  return (r, g, b) => {
    const color = (r << 16) | (g << 8) | b
    if (!known[color]) {
      let least = Number.POSITIVE_INFINITY
      for (let i = 0; i < palette.length; i++) {
        const [pr, pg, pb] = palette[i]!
        const apart = (pr! - r) ** 2 + (pg! - g) ** 2 + (pb! - b) ** 2
        if (apart >= least) continue
        least = apart
        known[color] = i + 1
      }
    }
    return known[color]! - 1
  }
}

async function paletteOf(frames: Frames): Promise<number[][] | null> {
  const sampled: number[] = []
  const times = Math.min(SAMPLED_FRAMES, frames.count)
  for (let i = 0; i < times; i++) {
    const frame = await frames.at(Math.floor((i * frames.count) / times))
    if (!frame) return null
    const { pixels } = frame
    const step = Math.max(1, Math.floor(pixels.length / 4 / SAMPLED_PIXELS)) * 4
    for (let at = 0; at < pixels.length; at += step)
      if (pixels[at + 3]! >= 128) sampled.push(pixels[at]!, pixels[at + 1]!, pixels[at + 2]!, 255)
  }
  return sampled.length ? quantize(Uint8Array.from(sampled), CLEAR) : [[0, 0, 0]]
}
