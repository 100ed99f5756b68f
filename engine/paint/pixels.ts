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
  const full = 0xff000000 | (byte(color.b) << 16) | (byte(color.g) << 8) | byte(color.r)
  const alpha = Math.max(0, Math.min(1, color.a)) * 256
  // between the two pixels at its ends, a row is covered evenly
  const leftShare = Math.min(right, from + 1) - Math.max(left, from)
  const rightShare = Math.min(right, to) - (to - 1)
  for (let y = Math.max(room.top, Math.floor(top)); y < last && from < to; y++) {
    const share = (Math.min(bottom, y + 1) - Math.max(top, y)) * alpha
    const [first, end] = [y * width + from, y * width + to - 1]
    words[first] = blended(words[first]!, full, (share * leftShare + 0.5) | 0)
    if (end === first) continue
    const weight = (share + 0.5) | 0
    for (let at = first + 1; at < end; at++)
      words[at] = weight < 256 ? blended(words[at]!, full, weight) : full
    words[end] = blended(words[end]!, full, (share * rightShare + 0.5) | 0)
  }
}

const byte = (channel: number) => Math.max(0, Math.min(255, Math.round(channel * 255)))

/** `weight` counts in 256ths. Two channels at a time. */
function blended(under: number, over: number, weight: number): number {
  const keep = 256 - weight
  const redBlue = (Math.imul(over & 0xff00ff, weight) + Math.imul(under & 0xff00ff, keep) + 0x800080) >> 8
  const green = ((over & 0xff00) * weight + (under & 0xff00) * keep + 0x8000) >> 8
  return 0xff000000 | (redBlue & 0xff00ff) | (green & 0xff00)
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
