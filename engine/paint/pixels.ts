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

/** Rows that a corner bends are measured in so many strips. */
const STRIPS = 8
const lefts = new Float64Array(STRIPS)
const rights = new Float64Array(STRIPS)

/** The same with round corners: the radius across and the one down of each, from the top left clockwise. */
export function fillRoundBox(
  room: PixelRoom,
  left: number,
  top: number,
  right: number,
  bottom: number,
  radii: Float64Array,
  color: { r: number; g: number; b: number; a: number },
) {
  const upper = Math.ceil(top + Math.max(radii[1]!, radii[3]!))
  const lower = Math.floor(bottom - Math.max(radii[5]!, radii[7]!))
  if (upper < lower) fillBox(room, left, upper, right, lower, color)
  wordsOf(room)
  const bytes = room.bytes!
  const [r, g, b] = [byte(color.r), byte(color.g), byte(color.b)]
  const alpha = Math.max(0, Math.min(1, color.a)) * 256
  const last = Math.min(room.bottom, Math.ceil(bottom))
  for (let y = Math.max(room.top, Math.floor(top)); y < last; y++) {
    if (y >= upper && y < lower) y = lower
    if (y >= last) break
    const from = Math.max(top, y)
    const height = Math.min(bottom, y + 1) - from
    let leftMost = left
    let leftLeast = right
    let rightMost = left
    let rightLeast = right
    for (let i = 0; i < STRIPS; i++) {
      const at = from + ((i + 0.5) / STRIPS) * height
      const x0 = left + Math.max(bend(radii, 0, top - at), bend(radii, 6, at - bottom))
      const x1 = right - Math.max(bend(radii, 2, top - at), bend(radii, 4, at - bottom))
      lefts[i] = x0
      rights[i] = x1
      if (x0 < leftLeast) leftLeast = x0
      if (x0 > leftMost) leftMost = x0
      if (x1 < rightLeast) rightLeast = x1
      if (x1 > rightMost) rightMost = x1
    }
    // all strips cover what lies between
    const inner = Math.ceil(leftMost)
    const outer = Math.max(inner, Math.floor(rightLeast))
    const share = (height * alpha) / STRIPS
    const row = y * room.width
    const end = Math.min(room.right, Math.ceil(rightMost))
    for (let x = Math.max(room.left, Math.floor(leftLeast)); x < end; x++) {
      if (x >= inner && x < outer) {
        blend(bytes, row + x, row + Math.min(outer, end), r, g, b, share * STRIPS)
        x = outer
        if (x >= end) break
      }
      let covered = 0
      for (let i = 0; i < STRIPS; i++)
        covered += Math.max(0, Math.min(x + 1, rights[i]!) - Math.max(x, lefts[i]!))
      blend(bytes, row + x, row + x + 1, r, g, b, share * covered)
    }
  }
}

/** How far a corner draws the side in; `beyond` is how far the place lies outside the edge, so negative. */
function bend(radii: Float64Array, corner: number, beyond: number): number {
  const down = radii[corner + 1]!
  const far = beyond + down
  if (far <= 0 || down <= 0) return 0
  const share = Math.min(1, far / down)
  return radii[corner]! * (1 - Math.sqrt(1 - share * share))
}

/**
 * Hatches an upright box: on each line x + y is a multiple of `step` more than `start`. `half` of a line's width is
 * measured along a row.
 */
export function hatchBox(
  room: PixelRoom,
  box: { left: number; top: number; right: number; bottom: number },
  start: number,
  step: number,
  half: number,
  color: Float32Array,
) {
  wordsOf(room)
  const bytes = room.bytes!
  const left = Math.max(room.left, Math.round(box.left))
  const right = Math.min(room.right, Math.round(box.right))
  const top = Math.max(room.top, Math.round(box.top))
  const bottom = Math.min(room.bottom, Math.round(box.bottom))
  const [r, g, b] = [byte(color[0]!), byte(color[1]!), byte(color[2]!)]
  const reach = half + 0.5
  // pixels in which x + y is the same are covered alike
  const sums: number[] = []
  const weights: number[] = []
  const first = start + Math.ceil((left + top - start - reach) / step) * step
  for (let line = first; line < right + bottom + reach; line += step)
    for (let sum = Math.floor(line - reach); sum < line - 1 + reach; sum++) {
      const weight = Math.round(Math.min(1, reach - Math.abs(sum + 1 - line)) * color[3]! * 256)
      if (weight > 0) sums.push(sum)
      if (weight > 0) weights.push(weight)
    }
  for (let y = top, from = 0; y < bottom; y++) {
    while (from < sums.length && sums[from]! < left + y) from++
    for (let i = from; i < sums.length && sums[i]! < right + y; i++) {
      const at = (y * room.width + sums[i]! - y) * 4
      const weight = weights[i]!
      bytes[at]! += ((r - bytes[at]!) * weight + 128) >> 8
      bytes[at + 1]! += ((g - bytes[at + 1]!) * weight + 128) >> 8
      bytes[at + 2]! += ((b - bytes[at + 2]!) * weight + 128) >> 8
    }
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
