/**
 * Providers answer in few proportions. A picture goes to them on a canvas that has one of these, and is cut out of the
 * answer again: otherwise it would come back stretched.
 */
import { blank, crop, type PixelImage, paste, round } from './picture.ts'
import type { Size } from './placed.ts'
import { resize } from './resize.ts'

/** More isn't looked at, and takes long to send. */
const MOST_SIDE = 2048

export interface Framing {
  /** What the provider gets. */
  canvas: Size
  /** Where the picture lies in it. */
  x: number
  y: number
  width: number
  height: number
}

/** The smallest canvas of that width-to-height ratio around a picture. */
export function framing({ width, height }: Size, ratio: number): Framing {
  const whole = width / height < ratio ? { width: height * ratio, height } : { width, height: width / ratio }
  const k = Math.min(1, MOST_SIDE / Math.max(whole.width, whole.height))
  const size = { width: Math.max(1, round(width * k)), height: Math.max(1, round(height * k)) }
  const canvas = {
    width: Math.max(size.width, round(whole.width * k)),
    height: Math.max(size.height, round(whole.height * k)),
  }
  return {
    canvas,
    x: Math.floor((canvas.width - size.width) / 2),
    y: Math.floor((canvas.height - size.height) / 2),
    ...size,
  }
}

/** What lies beside the picture is clear, or has this alpha in a mask. */
export function framed(image: PixelImage, frame: Framing, beside = 0): PixelImage {
  const out = blank(frame.canvas.width, frame.canvas.height)
  if (beside) for (let i = 3; i < out.data.length; i += 4) out.data[i] = beside
  paste(out, resize(image, frame.width, frame.height), frame.x, frame.y)
  return out
}

/** The picture's own part of an answer, at `size`. One in other proportions than asked for loses its edges. */
export function unframed(answer: PixelImage, frame: Framing, size: Size): PixelImage {
  const { canvas } = frame
  const k = Math.min(answer.width / canvas.width, answer.height / canvas.height)
  const left = (answer.width - canvas.width * k) / 2
  const top = (answer.height - canvas.height * k) / 2
  const x = Math.min(answer.width - 1, round(left + frame.x * k))
  const y = Math.min(answer.height - 1, round(top + frame.y * k))
  const part = crop(answer, {
    x,
    y,
    width: Math.max(1, Math.min(answer.width - x, round(frame.width * k))),
    height: Math.max(1, Math.min(answer.height - y, round(frame.height * k))),
  })
  return resize(part, size.width, size.height)
}
