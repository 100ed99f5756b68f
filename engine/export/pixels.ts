import type { Canvas, MallocObj, Surface } from 'canvaskit-wasm'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import type { EnginePixels, ViewOptions } from '../engine.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { freeUnusedCopies } from '../look/image-copies.ts'
import { kit, setKit } from '../look/kit.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { nativeMatrix } from '../look/paints.ts'

/** Maximum width and height of an image, in pixels. */
export const MAX_IMAGE_SIDE = 16_384
/** Maximum area of an image, in pixels. */
export const MAX_IMAGE_PIXELS = 134_000_000
/**
 * Number of pixels that are drawn at once. Larger images are drawn in horizontal bands to save memory, because
 * WebAssembly memory that has grown never shrinks again.
 */
const BAND_PIXELS = 16_000_000
/** How many pixels above and below a band are drawn as well, because blurs in the band include them. */
const BAND_MARGIN = 128

/** The rows of an image to draw. Large images can be drawn in several such pieces, so that the page doesn't block. */
export interface ImageRows {
  from: number
  to: number
  /** How far outside these rows, in pixels, content can still affect them through background blurs. */
  reach: number
}

const NO_VIEW_OPTIONS: Required<ViewOptions> = {} as Required<ViewOptions>

/**
 * Returns the paint settings for drawing an image in memory: without view options such as outline mode, and without
 * animation that depends on the current time.
 */
export function pictureLook(
  instance: EngineInstance,
  scale: number,
  child?: PaintSettings['child'],
): PaintSettings {
  setKit(instance.kit)
  const look: PaintSettings = {
    kit: instance.kit,
    instance,
    scale,
    raster: true,
    view: NO_VIEW_OPTIONS,
    leaves: true,
    child:
      child ??
      ((canvas, layer) => {
        canvas.save()
        canvas.concat(nativeMatrix(visibleTransformInParent(layer)))
        hooks.paint(canvas, layer, look)
        canvas.restore()
      }),
  }
  return look
}

/** Returns the paint settings for one piece of an image. Layers outside the piece are skipped. */
export function imagePaintSettingsWithCulling(instance: EngineInstance, scale: number): PaintSettings {
  const look = pictureLook(instance, scale, (canvas, layer) => {
    const { x, y, width, height } = paintedBoundsOf(layer)
    canvas.save()
    canvas.concat(nativeMatrix(visibleTransformInParent(layer)))
    if (!canvas.quickReject([x, y, x + width, y + height])) hooks.paint(canvas, layer, look)
    canvas.restore()
  })
  return look
}

/** Returns the size in pixels of a box at a scale. Null if it exceeds the limits for images. */
export function imageSizeOf(box: Box, scale: number): { width: number; height: number } | null {
  const width = Math.max(1, Math.round(box.width * scale))
  const height = Math.max(1, Math.round(box.height * scale))
  return width > MAX_IMAGE_SIDE || height > MAX_IMAGE_SIDE || width * height > MAX_IMAGE_PIXELS
    ? null
    : { width, height }
}

export interface BackgroundColor {
  r: number
  g: number
  b: number
  a: number
}

/**
 * Draws an image in memory. Returns its pixels with colours that aren't multiplied by alpha, or null if there isn't
 * enough memory. `draw` uses the coordinates of `box`, whose top left corner is on the first pixel.
 */
export function drawPixels(
  box: Box,
  width: number,
  height: number,
  background: BackgroundColor | null,
  isDisplayP3: boolean,
  draw: (canvas: Canvas) => void,
  { into, spare, piece }: { into?: EnginePixels['pixels']; spare?: ArrayBuffer[]; piece?: ImageRows } = {},
): EnginePixels | null {
  const [first, last] = piece ? [Math.min(piece.from, height), Math.min(piece.to, height)] : [0, height]
  const margin = Math.min(BAND_MARGIN, Math.ceil(piece?.reach ?? BAND_MARGIN))
  const bytes = width * (last - first) * 4
  // Existing memory is reused if possible, since allocating new memory takes longer than drawing.
  const pixels =
    into?.length === bytes ? into : spare ? takeOrCreateBuffer(spare, bytes) : new Uint8ClampedArray(bytes)
  const rows = Math.min(height, Math.max(64, Math.floor(BAND_PIXELS / width)))
  for (let top = first; top < last; top += rows) {
    const count = Math.min(rows, last - top)
    const above = Math.min(margin, top)
    const below = Math.min(margin, height - top - count)
    const make = () => createMemorySurface(width, count + above + below, isDisplayP3)
    let target = make()
    if (!target) {
      freeUnusedCopies()
      target = make()
    }
    if (!target) return null
    const canvas = target.surface.getCanvas()
    canvas.clear(TRANSPARENT)
    if (background) fillBackground(canvas, background, isDisplayP3)
    const sx = width / box.width
    const sy = height / box.height
    canvas.concat([sx, 0, -box.x * sx, 0, sy, -box.y * sy - (top - above), 0, 0, 1])
    draw(canvas)
    copyUnpremultiplied(
      target.pixels().subarray(above * width * 4, (above + count) * width * 4),
      pixels,
      (top - first) * width * 4,
      background?.a === 1,
    )
    target.release()
  }
  return { pixels, width, height: last - first }
}

/**
 * Buffers up to this size in bytes are rounded up to a power of two, so that they can be reused. Larger buffers have
 * exactly the size of their image, because twice the memory may not be available.
 */
const MAX_ROUNDED_BUFFER = 2 ** 26

/**
 * Returns a buffer for an image, if possible one of the spare buffers. Sizes are rounded up to powers of two, so that
 * images of different sizes can reuse the same buffer.
 */
function takeOrCreateBuffer(spareBuffers: ArrayBuffer[], byteCount: number): EnginePixels['pixels'] {
  const size = byteCount > MAX_ROUNDED_BUFFER ? byteCount : 2 ** Math.ceil(Math.log2(byteCount))
  const at = spareBuffers.findIndex(({ byteLength }) => byteLength === size)
  const room = at < 0 ? new ArrayBuffer(size) : spareBuffers.splice(at, 1)[0]
  return new Uint8ClampedArray(room, 0, byteCount)
}

/**
 * Lookup table to convert colour values from premultiplied alpha. The index is alpha × 256 + premultiplied value. The
 * table is created when it is first needed.
 */
let unpremultiplyTable: Uint8ClampedArray | null = null

function getUnpremultiplyTable(): Uint8ClampedArray {
  if (unpremultiplyTable) return unpremultiplyTable
  unpremultiplyTable = new Uint8ClampedArray(256 * 256)
  // The clamped array rounds the values.
  for (let at = 256; at < unpremultiplyTable.length; at++)
    unpremultiplyTable[at] = ((at & 255) * 255) / (at >> 8)
  return unpremultiplyTable
}

/**
 * Copies pixels and converts their colours from premultiplied alpha. Most pixels are fully opaque or transparent and
 * needn't be converted, so this is many times faster than the drawing library's own conversion.
 */
function copyUnpremultiplied(
  source: Uint8Array,
  target: Uint8ClampedArray,
  targetOffset: number,
  isOpaque: boolean,
): void {
  // Copying between arrays of the same type is fast. Into a clamped array, bytes would be copied one by one.
  const own = new Uint8Array(target.buffer, target.byteOffset + targetOffset, source.length)
  own.set(source)
  if (isOpaque) return
  const values = getUnpremultiplyTable()
  for (let at = 3; at < own.length; at += 4) {
    const alpha = own[at]
    if (alpha === 255 || alpha === 0) continue
    const row = alpha << 8
    own[at - 3] = values[row | own[at - 3]]
    own[at - 2] = values[row | own[at - 2]]
    own[at - 1] = values[row | own[at - 1]]
  }
}

/**
 * Makes the last column and row of an image fully opaque if the layer covers these pixels only partly. Otherwise a seam
 * would be visible where such images are placed side by side. `across` and `down` are the covered shares, from 0 to 1.
 */
export function makeEdgesOpaque(
  { pixels, width, height }: EnginePixels,
  [across, down]: readonly [number, number],
  onWhite: boolean,
): void {
  const fill = (column: number, row: number, share: number) => {
    const at = (row * width + column) * 4
    // The clamped array rounds the result and limits it to 0–255.
    if (onWhite) for (let i = at; i < at + 3; i++) pixels[i] = 255 - (255 - pixels[i]) / share
    // Adds 1 because the stored alpha may have been rounded down. Otherwise the pixel could remain slightly
    // transparent.
    else if (pixels[at + 3] > 0) pixels[at + 3] = (pixels[at + 3] + 1) / share
  }
  if (across < 1) for (let row = 0; row < height; row++) fill(width - 1, row, across)
  if (down < 1) for (let column = 0; column < width; column++) fill(column, height - 1, down)
}

const TRANSPARENT = Float32Array.of(0, 0, 0, 0)

/** Fills the whole canvas with a colour, given in the document's colour profile. */
export function fillBackground(canvas: Canvas, { r, g, b, a }: BackgroundColor, isDisplayP3: boolean): void {
  const module = kit()
  const paint = new module.Paint()
  paint.setColorComponents(r, g, b, a, isDisplayP3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB)
  canvas.drawPaint(paint)
  paint.delete()
}

/**
 * Creates a drawing surface in memory, in the document's colour profile. It uses premultiplied alpha. The drawing
 * library's default surfaces don't, which gives blurs over a transparent background black fringes.
 */
function createMemorySurface(
  width: number,
  height: number,
  isDisplayP3: boolean,
): { surface: Surface; pixels(): Uint8Array; release(): void } | null {
  const module = kit()
  const memory: MallocObj = module.Malloc(Uint8Array, width * height * 4)
  const surface = module.MakeRasterDirectSurface(
    {
      width,
      height,
      alphaType: module.AlphaType.Premul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: isDisplayP3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
    },
    memory,
    width * 4,
  )
  const release = () => {
    surface?.delete()
    module.Free(memory)
  }
  // The pixels must be requested each time, because memory moves when it grows.
  if (surface) return { surface, pixels: () => memory.toTypedArray() as Uint8Array, release }
  release()
  return null
}

/** Paints layers at their positions on the page, without their ancestors. */
export function drawPlacedLayers(
  canvas: Canvas,
  look: PaintSettings,
  layers: readonly { layer: Layer; matrix: Matrix }[],
): void {
  for (const { layer, matrix } of layers) {
    canvas.save()
    canvas.concat(nativeMatrix(matrix))
    hooks.paint(canvas, layer, look)
    canvas.restore()
  }
}
