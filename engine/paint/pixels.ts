import type { Canvas, CanvasKit } from 'canvaskit-wasm'
import type { Matrix } from '../layer.ts'
import type { FillBox } from './specks.ts'

/** A surface's own memory, and the part of it that may be written. */
export interface PixelRoom {
  /** The library's memory moves when it grows: a list from before is empty then. */
  words?: Uint32Array
  renew(): Uint32Array
  width: number
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Fills an upright box, its edges smoothed by how much of a pixel they cover. Thousands of small boxes take a
 * tenth of the time that as many calls into the drawing library do.
 */
export function fillBox(
  room: PixelRoom,
  left: number,
  top: number,
  right: number,
  bottom: number,
  color: { r: number; g: number; b: number; a: number },
) {
  const words = wordsOf(room)
  const { width } = room
  const from = Math.max(room.left, Math.floor(left))
  const to = Math.min(room.right, Math.ceil(right))
  const last = Math.min(room.bottom, Math.ceil(bottom))
  const r = Math.round(color.r * 255)
  const g = Math.round(color.g * 255)
  const b = Math.round(color.b * 255)
  const full = (0xff000000 | (b << 16) | (g << 8) | r) >>> 0
  for (let y = Math.max(room.top, Math.floor(top)); y < last; y++) {
    const rowShare = (Math.min(bottom, y + 1) - Math.max(top, y)) * color.a
    const row = y * width
    for (let x = from; x < to; x++) {
      const share = rowShare * (Math.min(right, x + 1) - Math.max(left, x))
      if (share >= 0.999) {
        words[row + x] = full
        continue
      }
      const under = words[row + x]!
      const keep = 1 - share
      words[row + x] =
        (0xff000000 |
          ((b * share + ((under >> 16) & 255) * keep + 0.5) << 16) |
          ((g * share + ((under >> 8) & 255) * keep + 0.5) << 8) |
          (r * share + (under & 255) * keep + 0.5)) >>>
        0
    }
  }
}

/** Fills boxes of a page that is only scaled and shifted. */
export function fillingMemory(room: PixelRoom, { m00: scale, m02, m12 }: Matrix): FillBox {
  return ({ x, y, width, height }, { r, g, b, a }, opacity) => {
    const [left, top] = [x * scale + m02, y * scale + m12]
    fillBox(room, left, top, left + width * scale, top + height * scale, { r, g, b, a: a * opacity })
  }
}

/** The library keeps its last snapshot of a surface until it draws there itself: it writes one pixel back. */
export function touch(kit: CanvasKit, canvas: Canvas, room: PixelRoom) {
  const { left, top } = room
  const word = wordsOf(room)[top * room.width + left]!
  canvas.writePixels(
    [word & 255, (word >> 8) & 255, (word >> 16) & 255, 255],
    1,
    1,
    left,
    top,
    kit.AlphaType.Opaque,
    kit.ColorType.RGBA_8888,
    kit.ColorSpace.SRGB,
  )
}

function wordsOf(room: PixelRoom): Uint32Array {
  if (!room.words?.length) room.words = room.renew()
  return room.words
}
