import type { Canvas, CanvasKit } from 'canvaskit-wasm'
import type { Matrix } from '../layer.ts'
import type { FillBox } from './tiny-layers.ts'

/** The memory of a drawing surface, and the rectangle of it that may be written. */
export interface WritablePixels {
  /**
   * The pixels as 32-bit numbers. The array becomes empty when the drawing library's memory grows and moves; `renew`
   * then returns a new one.
   */
  words?: Int32Array
  /**
   * Returns the pixels as signed 32-bit numbers. As unsigned numbers, opaque pixels would be too large for JavaScript's
   * fast small integers, and reading each one would allocate memory.
   */
  renew(): Int32Array
  width: number
  left: number
  top: number
  right: number
  bottom: number
}

type PixelEdges = Pick<WritablePixels, 'left' | 'top' | 'right' | 'bottom'>

export const clipPixelsTo = (
  target: WritablePixels,
  { left, top, right, bottom }: PixelEdges,
): WritablePixels => ({
  ...target,
  left: Math.max(target.left, left),
  top: Math.max(target.top, top),
  right: Math.min(target.right, right),
  bottom: Math.min(target.bottom, bottom),
})

/** Returns the areas of a writable rectangle that are outside `part`, as up to four rectangles. */
export function pixelsAround(target: WritablePixels, part: PixelEdges): WritablePixels[] {
  const { left, top, right, bottom } = clipPixelsTo(target, part)
  if (left >= right || top >= bottom) return [target]
  const rooms: WritablePixels[] = []
  if (top > target.top) rooms.push({ ...target, bottom: top })
  if (left > target.left) rooms.push({ ...target, top, bottom, right: left })
  if (right < target.right) rooms.push({ ...target, top, bottom, left: right })
  if (bottom < target.bottom) rooms.push({ ...target, top: bottom })
  return rooms
}

/** Returns the pixel in the top left corner of the writable rectangle. */
export const firstPixelOf = (room: WritablePixels): number =>
  pixelArrayOf(room)[room.top * room.width + room.left]!

export function fillPixels(target: WritablePixels, color: number) {
  const words = pixelArrayOf(target)
  const { width, left, top, right, bottom } = target
  if (top >= bottom) return
  const first = top * width + left
  const end = first + right - left
  words.fill(color, first, end)
  // copying a row takes half the time of filling it
  for (let y = top + 1; y < bottom; y++) words.copyWithin(y * width + left, first, end)
}

/** Runs of up to this many pixels are written one by one, which is quicker than `fill`. */
const SHORT = 24

/**
 * Fills an unrotated box. Pixels that the box covers only partly are blended accordingly. For thousands of small boxes,
 * this takes a tenth of the time that the drawing library needs.
 */
export function fillBox(
  target: WritablePixels,
  left: number,
  top: number,
  right: number,
  bottom: number,
  color: { r: number; g: number; b: number; a: number },
) {
  const words = pixelArrayOf(target)
  const { width } = target
  const from = Math.max(target.left, Math.floor(left))
  const to = Math.min(target.right, Math.ceil(right))
  const last = Math.min(target.bottom, Math.ceil(bottom))
  if (from >= to) return
  const full = toPixel(color)
  const alpha = alphaIn256ths(color)
  // only the first and last pixel of a row can be partly covered from the side
  const leftShare = Math.min(right, from + 1) - Math.max(left, from)
  const rightShare = to - from > 1 ? Math.min(right, to) - (to - 1) : 1
  for (let y = Math.max(target.top, Math.floor(top)); y < last; y++) {
    const share = (Math.min(bottom, y + 1) - Math.max(top, y)) * alpha
    let first = y * width + from
    let end = y * width + to
    if (leftShare < 1) blendPixels(words, first, ++first, full, share * leftShare)
    if (rightShare < 1) blendPixels(words, --end, end + 1, full, share * rightShare)
    blendPixels(words, first, end, full, share)
  }
}

/**
 * Number of strips into which a pixel row is divided at a rounded corner, to estimate how much of each pixel the box
 * covers.
 */
const STRIPS = 8
const lefts = new Float64Array(STRIPS)
const rights = new Float64Array(STRIPS)

/**
 * Fills an unrotated box with rounded corners. `radii` has the horizontal and the vertical radius of each corner,
 * clockwise from the top left.
 */
export function fillRoundBox(
  target: WritablePixels,
  left: number,
  top: number,
  right: number,
  bottom: number,
  radii: Float64Array,
  color: { r: number; g: number; b: number; a: number },
) {
  const upper = Math.ceil(top + Math.max(radii[1]!, radii[3]!))
  const lower = Math.floor(bottom - Math.max(radii[5]!, radii[7]!))
  if (upper < lower) fillBox(target, left, upper, right, lower, color)
  const words = pixelArrayOf(target)
  const full = toPixel(color)
  const alpha = alphaIn256ths(color)
  const last = Math.min(target.bottom, Math.ceil(bottom))
  for (let y = Math.max(target.top, Math.floor(top)); y < last; y++) {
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
      const x0 = left + Math.max(cornerInset(radii, 0, top - at), cornerInset(radii, 6, at - bottom))
      const x1 = right - Math.max(cornerInset(radii, 2, top - at), cornerInset(radii, 4, at - bottom))
      lefts[i] = x0
      rights[i] = x1
      if (x0 < leftLeast) leftLeast = x0
      if (x0 > leftMost) leftMost = x0
      if (x1 < rightLeast) rightLeast = x1
      if (x1 > rightMost) rightMost = x1
    }
    // pixels between `inner` and `outer` are covered by all strips
    const inner = Math.ceil(leftMost)
    const outer = Math.max(inner, Math.floor(rightLeast))
    const share = (height * alpha) / STRIPS
    const row = y * target.width
    const end = Math.min(target.right, Math.ceil(rightMost))
    for (let x = Math.max(target.left, Math.floor(leftLeast)); x < end; x++) {
      if (x >= inner && x < outer) {
        blendPixels(words, row + x, row + Math.min(outer, end), full, share * STRIPS)
        x = outer
        if (x >= end) break
      }
      let covered = 0
      for (let i = 0; i < STRIPS; i++)
        covered += Math.max(0, Math.min(x + 1, rights[i]!) - Math.max(x, lefts[i]!))
      blendPixels(words, row + x, row + x + 1, full, share * covered)
    }
  }
}

/**
 * Returns how far a rounded corner moves the left or right side inwards at some height. `distanceOutside` is the
 * distance from the nearer horizontal edge, and is negative inside the box.
 */
function cornerInset(radii: Float64Array, corner: number, distanceOutside: number): number {
  const down = radii[corner + 1]!
  const far = distanceOutside + down
  if (far <= 0 || down <= 0) return 0
  const share = Math.min(1, far / down)
  return radii[corner]! * (1 - Math.sqrt(1 - share * share))
}

/**
 * Fills an unrotated box with diagonal lines on which x + y = `start` plus a multiple of `lineSpacing`. `halfLineWidth`
 * is half of a line's width, measured horizontally.
 */
export function hatchBox(
  target: WritablePixels,
  box: { left: number; top: number; right: number; bottom: number },
  start: number,
  lineSpacing: number,
  halfLineWidth: number,
  color: Float32Array,
) {
  const words = pixelArrayOf(target)
  const { width } = target
  const left = Math.max(target.left, Math.round(box.left))
  const right = Math.min(target.right, Math.round(box.right))
  const top = Math.max(target.top, Math.round(box.top))
  const bottom = Math.min(target.bottom, Math.round(box.bottom))
  const [r, g, b, a] = color as unknown as [number, number, number, number]
  const full = toPixel({ r, g, b })
  const reach = halfLineWidth + 0.5
  const first = start + Math.ceil((left + top - start - reach) / lineSpacing) * lineSpacing
  for (let line = first; line < right + bottom + reach; line += lineSpacing)
    // pixels with the same x + y are covered equally
    for (let sum = Math.floor(line - reach); sum < line - 1 + reach; sum++) {
      const weight = Math.round(Math.min(1, reach - Math.abs(sum + 1 - line)) * a * 256)
      if (weight <= 0) continue
      let [under, mixture] = [0, 0]
      const end = Math.min(bottom, sum - left + 1)
      for (let y = Math.max(top, sum - right + 1); y < end; y++) {
        const at = y * width + sum - y
        const word = words[at]!
        if (word !== under) mixture = blendPixel((under = word), full, weight)
        words[at] = mixture
      }
    }
}

const toByte = (channel: number) => Math.max(0, Math.min(255, Math.round(channel * 255)))

const toPixel = ({ r, g, b }: { r: number; g: number; b: number }) =>
  0xff000000 | (toByte(b) << 16) | (toByte(g) << 8) | toByte(r)

/** Opacity as a number from 0 to 256, as the blending functions expect it. */
const alphaIn256ths = ({ a }: { a: number }) => Math.max(0, Math.min(1, a)) * 256

function blendPixels(pixelData: Int32Array, from: number, to: number, opaquePixel: number, share: number) {
  const weight = (share + 0.5) | 0
  if (weight === 256) {
    if (to - from > SHORT) pixelData.fill(opaquePixel, from, to)
    else for (let at = from; at < to; at++) pixelData[at] = opaquePixel
    return
  }
  // neighbouring pixels mostly have the same colour, so reuse the last result
  let [under, mixture] = [0, 0]
  for (let at = from; at < to; at++) {
    const word = pixelData[at]!
    if (word !== under) mixture = blendPixel((under = word), opaquePixel, weight)
    pixelData[at] = mixture
  }
}

/** Blends a colour over an opaque one. `weight` goes from 0 to 256. */
function blendPixel(under: number, over: number, weight: number): number {
  const r = under & 255
  const g = (under >> 8) & 255
  const b = (under >> 16) & 255
  const red = r + ((((over & 255) - r) * weight + 128) >> 8)
  const green = g + (((((over >> 8) & 255) - g) * weight + 128) >> 8)
  const blue = b + (((((over >> 16) & 255) - b) * weight + 128) >> 8)
  return 0xff000000 | (blue << 16) | (green << 8) | red
}

/**
 * The visible pixels of a small image, ordered from left to right. Each number holds x (16 bits), y (8 bits) and
 * opacity (8 bits).
 */
export type VisiblePixels = Int32Array

let found = new Int32Array(4096)

/** Returns the visible pixels in the upper left part of an image whose rows have `rowLength` pixels. */
export function visiblePixelsOf(
  pixels: Int32Array,
  rowLength: number,
  width: number,
  height: number,
): VisiblePixels {
  if (found.length < width * height) found = new Int32Array(width * height)
  let count = 0
  for (let x = 0; x < width; x++)
    for (let y = 0, at = x; y < height; y++, at += rowLength)
      if (pixels[at]) found[count++] = x | (y << 16) | (pixels[at]! & 0xff000000)
  return found.slice(0, count)
}

/** Returns a colour at each of 256 opacities, for use with `drawVisiblePixels`. */
export function colorAtOpacities(color: number): Int32Array {
  const part = (shift: number, share: number) =>
    Math.round((((color >>> shift) & 255) * share) / 255) << shift
  return Int32Array.from({ length: 256 }, (_, share) =>
    [0, 8, 16, 24].reduce((all, shift) => all | part(shift, share), 0),
  )
}

/** Draws the visible pixels of an image in one colour. Only the first `maxWidth` columns are drawn. */
export function drawVisiblePixels(
  target: WritablePixels,
  pixels: VisiblePixels,
  colorsByOpacity: Int32Array,
  x: number,
  y: number,
  maxWidth = Number.POSITIVE_INFINITY,
) {
  const words = pixelArrayOf(target)
  const { left, top, bottom } = target
  const right = Math.min(target.right, x + maxWidth)
  for (let i = 0; i < pixels.length; i++) {
    const each = pixels[i]!
    const column = x + (each & 0xffff)
    if (column >= right) return
    const row = y + ((each >> 16) & 255)
    if (column < left || row < top || row >= bottom) continue
    const at = row * target.width + column
    words[at] = blendPremultiplied(words[at]!, colorsByOpacity[each >>> 24]!)
  }
}

/** Returns a colour blended over an opaque one. The channels of `over` are already multiplied by its alpha. */
export function blendPremultiplied(under: number, over: number): number {
  const keep = 256 - (over >>> 24)
  if (keep === 1) return over
  // red and blue are computed together in one multiplication
  const redBlue = (Math.imul(under & 0xff00ff, keep) >>> 8) & 0xff00ff
  const green = (Math.imul(under & 0xff00, keep) >>> 8) & 0xff00
  return ((over & 0xffffff) + redBlue + green) | 0xff000000
}

/** Returns a function that fills boxes given in page coordinates. The page may be scaled and moved, but not rotated. */
export function createMemoryBoxFiller(target: WritablePixels, { m00: scale, m02, m12 }: Matrix): FillBox {
  return ({ x, y, width, height }, { r, g, b, a }, opacity) => {
    const [left, top] = [x * scale + m02, y * scale + m12]
    fillBox(target, left, top, left + width * scale, top + height * scale, { r, g, b, a: a * opacity })
  }
}

/**
 * Writes one pixel back through the drawing library, so that it notices that the memory was changed. Otherwise its next
 * snapshot of the surface would show the old pixels.
 */
export function notifyOfMemoryWrite(kit: CanvasKit, canvas: Canvas, target: WritablePixels) {
  const word = firstPixelOf(target)
  canvas.writePixels(
    [word & 255, (word >> 8) & 255, (word >> 16) & 255, 255],
    1,
    1,
    target.left,
    target.top,
    kit.AlphaType.Opaque,
    kit.ColorType.RGBA_8888,
    kit.ColorSpace.SRGB,
  )
}

function pixelArrayOf(room: WritablePixels): Int32Array {
  if (!room.words?.length) room.words = room.renew()
  return room.words
}
