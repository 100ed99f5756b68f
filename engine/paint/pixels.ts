import type { Canvas, CanvasKit } from 'canvaskit-wasm'
import type { Matrix } from '../layer.ts'
import type { FillBox } from './specks.ts'

/** A surface's own memory, and the part of it that may be written. */
export interface PixelRoom {
  /** The library's memory moves when it grows: a list from before is empty then. */
  words?: Uint32Array
  bytes?: Uint8Array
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
  const [r, g, b] = [byte(color.r), byte(color.g), byte(color.b)]
  const full = 0xff000000 | (b << 16) | (g << 8) | r
  const alpha = Math.max(0, Math.min(1, color.a)) * 256
  // between the two pixels at its ends, a row is covered evenly
  const leftShare = Math.min(right, from + 1) - Math.max(left, from)
  const rightShare = Math.min(right, to) - (to - 1)
  const bytes = room.bytes!
  for (let y = Math.max(room.top, Math.floor(top)); y < last && from < to; y++) {
    const share = (Math.min(bottom, y + 1) - Math.max(top, y)) * alpha
    const first = y * width + from
    const end = y * width + to - 1
    blend(bytes, first, first + 1, r, g, b, share * leftShare)
    if (end === first) continue
    if (share > 255.5) words.fill(full, first + 1, end)
    else blend(bytes, first + 1, end, r, g, b, share)
    blend(bytes, end, end + 1, r, g, b, share * rightShare)
  }
}

const byte = (channel: number) => Math.max(0, Math.min(255, Math.round(channel * 255)))

/** `share` counts in 256ths. By bytes: until this is optimised, each whole word would be a number on the heap. */
function blend(bytes: Uint8Array, from: number, to: number, r: number, g: number, b: number, share: number) {
  const weight = (share + 0.5) | 0
  for (let at = from * 4; at < to * 4; at += 4) {
    bytes[at]! += ((r - bytes[at]!) * weight + 128) >> 8
    bytes[at + 1]! += ((g - bytes[at + 1]!) * weight + 128) >> 8
    bytes[at + 2]! += ((b - bytes[at + 2]!) * weight + 128) >> 8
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
  if (!room.words?.length) {
    room.words = room.renew()
    room.bytes = new Uint8Array(room.words.buffer, room.words.byteOffset, room.words.byteLength)
  }
  return room.words
}
