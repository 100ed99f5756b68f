import type { Canvas, MallocObj, Surface } from 'canvaskit-wasm'
import { placeWithin } from '../doc/layers.ts'
import type { EnginePixels, ViewOptions } from '../engine.ts'
import { hooks, type Look } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { dropCopies } from '../look/copies.ts'
import { kit, setKit } from '../look/kit.ts'
import { nativeMatrix } from '../look/paints.ts'

/** Longest side and largest area of a picture, in pixels. */
export const MOST_SIDE = 16_384
export const MOST_PIXELS = 134_000_000
/** Larger pictures are drawn in bands: the drawing module never gives memory back. */
const BAND = 16_000_000
/** Pixels that a band draws beyond its edges, for blurs of what lies under a layer. */
const MARGIN = 128

/** A piece of a picture, for whoever can't wait for the whole at once. */
export interface Rows {
  from: number
  to: number
  /** So many pixels beside the piece show in it, where a layer blurs what lies under it. */
  reach: number
}

const PLAIN: Required<ViewOptions> = {} as Required<ViewOptions>

/** What painters see while a picture is made: no view options, images in memory. */
export function pictureLook(instance: EngineInstance, scale: number, child?: Look['child']): Look {
  setKit(instance.kit)
  const look: Look = {
    kit: instance.kit,
    instance,
    scale,
    raster: true,
    view: PLAIN,
    leaves: true,
    child:
      child ??
      ((canvas, layer) => {
        canvas.save()
        canvas.concat(nativeMatrix(placeWithin(layer)))
        hooks.paint(canvas, layer, look)
        canvas.restore()
      }),
  }
  return look
}

/** The same without the layers that lie beside what is drawn. */
export function pieceLook(instance: EngineInstance, scale: number): Look {
  const look = pictureLook(instance, scale, (canvas, layer) => {
    const { x, y, width, height } = drawnBounds(layer)
    canvas.save()
    canvas.concat(nativeMatrix(placeWithin(layer)))
    if (!canvas.quickReject([x, y, x + width, y + height])) hooks.paint(canvas, layer, look)
    canvas.restore()
  })
  return look
}

/** The pixel size of a box at a scale; null past the limits. */
export function pictureSize(box: Box, scale: number): { width: number; height: number } | null {
  const width = Math.max(1, Math.round(box.width * scale))
  const height = Math.max(1, Math.round(box.height * scale))
  return width > MOST_SIDE || height > MOST_SIDE || width * height > MOST_PIXELS ? null : { width, height }
}

export interface Ground {
  r: number
  g: number
  b: number
  a: number
}

/**
 * Draws into memory and answers straight pixels; null when there is no memory. The canvas stands in the space of
 * `box`, whose corner lies on the first pixel.
 */
export function drawPixels(
  box: Box,
  width: number,
  height: number,
  ground: Ground | null,
  p3: boolean,
  draw: (canvas: Canvas) => void,
  { into, spare, piece }: { into?: EnginePixels['pixels']; spare?: ArrayBuffer[]; piece?: Rows } = {},
): EnginePixels | null {
  const [first, last] = piece ? [Math.min(piece.from, height), Math.min(piece.to, height)] : [0, height]
  const margin = Math.min(MARGIN, Math.ceil(piece?.reach ?? MARGIN))
  const bytes = width * (last - first) * 4
  // memory that is new to the page costs more than the drawing
  const pixels = into?.length === bytes ? into : spare ? roomIn(spare, bytes) : new Uint8ClampedArray(bytes)
  const rows = Math.min(height, Math.max(64, Math.floor(BAND / width)))
  for (let top = first; top < last; top += rows) {
    const count = Math.min(rows, last - top)
    const above = Math.min(margin, top)
    const below = Math.min(margin, height - top - count)
    const make = () => memorySurface(width, count + above + below, p3)
    let target = make()
    if (!target) {
      dropCopies()
      target = make()
    }
    if (!target) return null
    const canvas = target.surface.getCanvas()
    canvas.clear(TRANSPARENT)
    if (ground) fillGround(canvas, ground, p3)
    const sx = width / box.width
    const sy = height / box.height
    canvas.concat([sx, 0, -box.x * sx, 0, sy, -box.y * sy - (top - above), 0, 0, 1])
    draw(canvas)
    takeStraight(
      target.pixels().subarray(above * width * 4, (above + count) * width * 4),
      pixels,
      (top - first) * width * 4,
      ground?.a === 1,
    )
    target.release()
  }
  return { pixels, width, height: last - first }
}

/** Larger pieces of memory are as large as their picture: twice as much may not be there. */
const MOST_SHARED = 2 ** 26

/** Pieces of memory have few sizes, so that what comes back fits others. */
function roomIn(spare: ArrayBuffer[], bytes: number): EnginePixels['pixels'] {
  const size = bytes > MOST_SHARED ? bytes : 2 ** Math.ceil(Math.log2(bytes))
  const at = spare.findIndex(({ byteLength }) => byteLength === size)
  const room = at < 0 ? new ArrayBuffer(size) : spare.splice(at, 1)[0]
  return new Uint8ClampedArray(room, 0, bytes)
}

/** By alpha and painted value; made when it is needed first. */
let straight: Uint8ClampedArray | null = null

function straightValues(): Uint8ClampedArray {
  if (straight) return straight
  straight = new Uint8ClampedArray(256 * 256)
  // the clamped bytes round by themselves
  for (let at = 256; at < straight.length; at++) straight[at] = ((at & 255) * 255) / (at >> 8)
  return straight
}

/** The module's own way takes many times as long, though most pixels are as they were painted. */
function takeStraight(painted: Uint8Array, pixels: Uint8ClampedArray, from: number, isSolid: boolean): void {
  // bytes go over one by one where the kinds of list differ
  const own = new Uint8Array(pixels.buffer, pixels.byteOffset + from, painted.length)
  own.set(painted)
  if (isSolid) return
  const values = straightValues()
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
 * Lets a picture that covers its last column and row only in part, by these shares, cover them wholly: a rim that the
 * ground shines through would be a seam wherever pictures lie side by side.
 */
export function fillEdges(
  { pixels, width, height }: EnginePixels,
  [across, down]: readonly [number, number],
  onWhite: boolean,
): void {
  const fill = (column: number, row: number, share: number) => {
    const at = (row * width + column) * 4
    // the pixels' own kind of list rounds and keeps to what a byte holds
    if (onWhite) for (let i = at; i < at + 3; i++) pixels[i] = 255 - (255 - pixels[i]) / share
    // what was rounded down before must not stay a little see-through
    else if (pixels[at + 3] > 0) pixels[at + 3] = (pixels[at + 3] + 1) / share
  }
  if (across < 1) for (let row = 0; row < height; row++) fill(width - 1, row, across)
  if (down < 1) for (let column = 0; column < width; column++) fill(column, height - 1, down)
}

const TRANSPARENT = Float32Array.of(0, 0, 0, 0)

/** Covers all that was there; colour numbers are the document's. */
export function fillGround(canvas: Canvas, { r, g, b, a }: Ground, p3: boolean): void {
  const module = kit()
  const paint = new module.Paint()
  paint.setColorComponents(r, g, b, a, p3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB)
  canvas.drawPaint(paint)
  paint.delete()
}

/**
 * A surface in memory, in the document's profile. The module's own ones keep straight colours, of which blurs over a
 * transparent ground make black fringes.
 */
function memorySurface(
  width: number,
  height: number,
  p3: boolean,
): { surface: Surface; pixels(): Uint8Array; release(): void } | null {
  const module = kit()
  const memory: MallocObj = module.Malloc(Uint8Array, width * height * 4)
  const surface = module.MakeRasterDirectSurface(
    {
      width,
      height,
      alphaType: module.AlphaType.Premul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: p3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
    },
    memory,
    width * 4,
  )
  const release = () => {
    surface?.delete()
    module.Free(memory)
  }
  // growing memory moves it
  if (surface) return { surface, pixels: () => memory.toTypedArray() as Uint8Array, release }
  release()
  return null
}

/** Paints layers where they lie on their page, without their ancestors. */
export function drawOnPage(
  canvas: Canvas,
  look: Look,
  layers: readonly { layer: Layer; matrix: Matrix }[],
): void {
  for (const { layer, matrix } of layers) {
    canvas.save()
    canvas.concat(nativeMatrix(matrix))
    hooks.paint(canvas, layer, look)
    canvas.restore()
  }
}
