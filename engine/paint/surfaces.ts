import type { Canvas, CanvasKit, ColorSpace, GrDirectContext, MallocObj, Surface } from 'canvaskit-wasm'
import { cacheLimitFor } from '../cache-limits.ts'
import type { Box } from '../layer.ts'
import { graphicsLimits } from '../look/image-copies.ts'
import { blendPremultiplied } from './memory-drawing.ts'

/** Creates and combines the surfaces that a canvas's pixels are drawn on: on the graphics card or in memory. */
export interface Surfaces {
  /** Whether images have to be in memory instead of on the graphics card. */
  readonly raster: boolean
  /** Creates the surface for the visible canvas. Called again whenever the canvas changes its size. */
  createScreenSurface(width: number, height: number): Surface | null
  /**
   * Creates a separate surface, for example for a tile. `isTransparent` must be set if it will have transparent pixels.
   */
  createSurface(width: number, height: number, isTransparent?: boolean): Surface | null
  release(sheet: Surface): void
  /**
   * Draws a separate surface (`sheet`) onto the visible one, at whole pixels. `width` limits how much of it is drawn.
   */
  drawOnScreen(screen: Canvas, sheet: Surface, x: number, y: number, width?: number): void
  /**
   * Copies an opaque surface to the visible one, at least within `part`. Undefined if the drawing library makes
   * snapshots of surfaces for free, as on the graphics card. Then these are drawn instead.
   */
  copy?(sheet: Surface, x: number, y: number, part: Box): void
  /** Shows the visible surface's pixels on the page, at least within `part`, in device pixels. */
  present(screen: Surface, part: Box): void
  /** Draws a tile at another size. Undefined if the drawing library does this quickly enough itself. */
  stretch?(tile: Surface, to: Box, clip: Box): void
  /** Empties the graphics card's cache. */
  purge?(): void
  /** Returns the pixels of a surface. Undefined if they are on the graphics card. */
  readonly pixels?: (surface: Surface) => Int32Array
  /** Gives up all surfaces after the graphics context was lost. */
  abandonContext(): void
  close(): void
}

const colorSpaceFor = (kit: CanvasKit, p3: boolean): ColorSpace =>
  p3 ? kit.ColorSpace.DISPLAY_P3 : kit.ColorSpace.SRGB

const CACHE_BYTES = 256 * 2 ** 20

/** Draws with the graphics card. */
export class GpuSurfaces implements Surfaces {
  readonly raster = false
  #context: GrDirectContext | null
  #handle: number

  constructor(
    readonly kit: CanvasKit,
    readonly element: HTMLCanvasElement,
    readonly p3: boolean,
  ) {
    this.#handle = kit.GetWebGLContext(element, { majorVersion: 2, antialias: 0, preserveDrawingBuffer: 0 })
    this.#context = this.#handle ? kit.MakeWebGLContext(this.#handle) : null
    if (!this.#context) throw new Error('this browser gives no WebGL2 canvas')
    // set only the canvas's colour space: the library converts images by itself
    const gl = element.getContext('webgl2')
    if (gl) graphicsLimits.mostTexture = gl.getParameter(gl.MAX_TEXTURE_SIZE) || 4096
    const space = p3 ? 'display-p3' : 'srgb'
    if (gl && gl.drawingBufferColorSpace !== space) gl.drawingBufferColorSpace = space
  }

  createScreenSurface(width: number, height: number) {
    const { kit } = this
    return (
      this.#context && kit.MakeOnScreenGLSurface(this.#context, width, height, colorSpaceFor(kit, this.p3))
    )
  }

  createSurface(width: number, height: number) {
    const { kit } = this
    const info = {
      width,
      height,
      alphaType: kit.AlphaType.Premul,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: colorSpaceFor(kit, this.p3),
    }
    return this.#context && kit.MakeRenderTarget(this.#context, info)
  }

  release(tile: Surface) {
    tile.delete()
  }

  drawOnScreen(screen: Canvas, source: Surface, x: number, y: number, width?: number) {
    const image = source.makeImageSnapshot(width ? [0, 0, width, source.height()] : undefined)
    screen.drawImage(image, x, y)
    image.delete()
  }

  purge() {
    this.#context?.setResourceCacheLimitBytes(0)
    this.#context?.setResourceCacheLimitBytes(cacheLimitFor(CACHE_BYTES))
  }

  present(screen: Surface) {
    screen.flush()
  }

  abandonContext() {
    this.#context?.releaseResourcesAndAbandonContext()
    this.#context?.delete()
    this.#context = null
  }

  close() {
    this.abandonContext()
    // don't use the lose-context extension: the next engine may draw on the same element
    ;(this.kit as unknown as { deleteContext?(handle: number): void }).deleteContext?.(this.#handle)
    this.#handle = 0
  }
}

interface Pixels {
  memory: MallocObj
  width: number
  height: number
  /** The memory as an image for the browser. It becomes empty when the library's memory grows and moves. */
  image?: ImageData
}

/**
 * Draws with the processor, for computers without a real graphics card. This takes a fraction of the time that a
 * software emulation of the graphics card needs, and produces the same images.
 */
export class MemorySurfaces implements Surfaces {
  readonly raster = true
  readonly #pixels = new Map<Surface, Pixels>()
  readonly #screen: CanvasRenderingContext2D
  #screenSurface: Surface | null = null

  constructor(
    readonly kit: CanvasKit,
    readonly element: HTMLCanvasElement,
    readonly p3: boolean,
  ) {
    // request the context now: an element keeps the first kind of context it is asked for
    this.#screen = element.getContext('2d', { alpha: false })!
  }

  createScreenSurface(width: number, height: number) {
    if (this.#screenSurface) this.#freePixels(this.#screenSurface)
    this.#screenSurface = this.createSurface(width, height)
    return this.#screenSurface
  }

  /**
   * Creates a surface in memory. Set `isTransparent` only if needed: copying an opaque surface to the screen is a
   * hundred times faster than blending a transparent one.
   */
  createSurface(width: number, height: number, isTransparent = false): Surface | null {
    const { kit } = this
    const memory = kit.Malloc(Uint8Array, width * height * 4)
    const info = {
      width,
      height,
      alphaType: isTransparent ? kit.AlphaType.Premul : kit.AlphaType.Opaque,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: colorSpaceFor(kit, this.p3),
    }
    const surface = kit.MakeRasterDirectSurface(info, memory, width * 4)
    if (surface) this.#pixels.set(surface, { memory, width, height })
    else kit.Free(memory)
    return surface
  }

  release(tile: Surface) {
    tile.delete()
    this.#freePixels(tile)
  }

  #freePixels(surface: Surface) {
    const pixels = this.#pixels.get(surface)
    this.#pixels.delete(surface)
    if (pixels) this.kit.Free(pixels.memory)
  }

  present(screen: Surface, part: Box) {
    const pixels = this.#pixels.get(screen)!
    if (!pixels.image?.data.length) pixels.image = this.#imageOf(pixels)
    this.#screen.putImageData(
      pixels.image,
      0,
      0,
      Math.floor(part.x),
      Math.floor(part.y),
      Math.ceil(part.width) + 1,
      Math.ceil(part.height) + 1,
    )
  }

  #imageOf({ memory, width, height }: Pixels): ImageData {
    const { buffer, byteOffset, length } = memory.toTypedArray() as Uint8Array<ArrayBuffer>
    return new ImageData(new Uint8ClampedArray(buffer, byteOffset, length), width, height, {
      colorSpace: this.p3 ? 'display-p3' : 'srgb',
    })
  }

  /**
   * Draws a surface onto the visible one, pixel by pixel. Nearly all pixels are fully transparent or opaque, so they
   * needn't be blended. The drawing library would blend each one, which takes longer.
   */
  drawOnScreen(_: Canvas, surface: Surface, x: number, y: number, width = Number.POSITIVE_INFINITY) {
    const from = this.#pixels.get(surface)!
    const to = this.#pixels.get(this.#screenSurface!)!
    const source = toPixelArray(from.memory)
    const target = toPixelArray(to.memory)
    const [left, right] = [Math.max(0, x), Math.min(to.width, x + Math.min(from.width, width))]
    for (let row = Math.max(0, y); row < Math.min(to.height, y + from.height); row++) {
      const shift = (row - y) * from.width - x - row * to.width
      for (let at = row * to.width + left, end = row * to.width + right; at < end; at++) {
        const over = source[at + shift]!
        if (over !== 0) target[at] = blendPremultiplied(target[at]!, over)
      }
    }
  }

  copy(surface: Surface, x: number, y: number, part: Box) {
    const from = this.#pixels.get(surface)!
    const to = this.#pixels.get(this.#screenSurface!)!
    const source = toPixelArray(from.memory)
    const all = new Int32Array(source.buffer)
    const [start, end] = [source.byteOffset / 4, toPixelArray(to.memory).byteOffset / 4]
    const left = Math.max(0, x, Math.floor(part.x))
    const right = Math.min(to.width, x + from.width, Math.ceil(part.x + part.width))
    const bottom = Math.min(to.height, y + from.height, Math.ceil(part.y + part.height))
    if (left >= right) return
    for (let row = Math.max(0, y, Math.floor(part.y)); row < bottom; row++) {
      const line = start + (row - y) * from.width - x
      all.copyWithin(end + row * to.width + left, line + left, line + right)
    }
  }

  /**
   * Draws a tile at another size, without smoothing. The result is visible only for a moment, and the drawing library
   * would take fifty times as long.
   */
  stretch(tile: Surface, { x, y, width: side }: Box, clip: Box) {
    const from = this.#pixels.get(tile)!
    const to = this.#pixels.get(this.#screenSurface!)!
    const source = toPixelArray(from.memory)
    const target = toPixelArray(to.memory)
    const left = Math.max(0, clip.x, Math.round(x))
    const top = Math.max(0, clip.y, Math.round(y))
    const right = Math.min(to.width, clip.x + clip.width, Math.round(x + side))
    const bottom = Math.min(to.height, clip.y + clip.height, Math.round(y + side))
    if (left >= right) return
    const step = from.width / side
    const columns = new Uint16Array(right - left)
    for (let i = 0; i < columns.length; i++)
      columns[i] = Math.min(from.width - 1, Math.max(0, Math.floor((left + i + 0.5 - x) * step)))
    let last = -1
    for (let row = top; row < bottom; row++) {
      const line = Math.min(from.height - 1, Math.max(0, Math.floor((row + 0.5 - y) * step)))
      const at = row * to.width + left
      if (line === last) {
        target.copyWithin(at, at - to.width, at - to.width + columns.length)
        continue
      }
      last = line
      const start = line * from.width
      for (let i = 0; i < columns.length; i++) target[at + i] = source[start + columns[i]!]!
    }
  }

  readonly pixels = (surface: Surface) => toPixelArray(this.#pixels.get(surface)!.memory)

  abandonContext() {}

  close() {
    for (const surface of [...this.#pixels.keys()]) this.#freePixels(surface)
    this.#screenSurface = null
  }
}

/**
 * Returns the pixels as signed 32-bit numbers. As unsigned numbers, opaque pixels would be so large that reading each
 * one allocates memory.
 */
function toPixelArray(memory: MallocObj): Int32Array {
  const { buffer, byteOffset, length } = memory.toTypedArray()
  return new Int32Array(buffer, byteOffset, length / 4)
}
