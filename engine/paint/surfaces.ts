import type { CanvasKit, GrDirectContext, MallocObj, Surface } from 'canvaskit-wasm'

/** Where a canvas's pixels are made. */
export interface Surfaces {
  /** Pictures must lie in memory instead of on a graphics card. */
  readonly raster: boolean
  /** The visible surface, remade whenever the canvas changes its size. */
  screen(width: number, height: number): Surface | null
  /** Pixels that are kept beside it. */
  tile(side: number): Surface | null
  release(tile: Surface): void
  /** Shows what was drawn on the screen's surface. */
  present(screen: Surface): void
  /** Lays a tile down at another size; absent where the drawing library does that well. */
  stretch?(tile: Surface, x: number, y: number, side: number): void
  /** A surface's own pixels, where they lie in memory. */
  readonly pixels?: (surface: Surface) => Uint32Array
  /** The context went away; nothing may touch what it held. */
  abandon(): void
  close(): void
}

/** Draws with the graphics card. */
export class CardSurfaces implements Surfaces {
  readonly raster = false
  #context: GrDirectContext | null
  #handle: number

  constructor(
    readonly kit: CanvasKit,
    readonly element: HTMLCanvasElement,
  ) {
    this.#handle = kit.GetWebGLContext(element, { majorVersion: 2, antialias: 0, preserveDrawingBuffer: 0 })
    this.#context = this.#handle ? kit.MakeWebGLContext(this.#handle) : null
    if (!this.#context) throw new Error('this browser gives no WebGL2 canvas')
  }

  screen(width: number, height: number) {
    const { kit } = this
    return this.#context && kit.MakeOnScreenGLSurface(this.#context, width, height, kit.ColorSpace.SRGB)
  }

  tile(side: number) {
    return this.#context && this.kit.MakeRenderTarget(this.#context, side, side)
  }

  release(tile: Surface) {
    tile.delete()
  }

  present(screen: Surface) {
    screen.flush()
  }

  abandon() {
    this.#context?.releaseResourcesAndAbandonContext()
    this.#context?.delete()
    this.#context = null
  }

  close() {
    this.abandon()
    // never through the lose-context extension: the next engine may take the same element
    ;(this.kit as unknown as { deleteContext?(handle: number): void }).deleteContext?.(this.#handle)
    this.#handle = 0
  }
}

interface Pixels {
  memory: MallocObj
  width: number
  height: number
}

/**
 * Draws with the processor, for computers whose "graphics card" is a program: the same pictures in a fraction of the
 * time that program takes.
 */
export class MemorySurfaces implements Surfaces {
  readonly raster = true
  readonly #pixels = new Map<Surface, Pixels>()
  readonly #screen: CanvasRenderingContext2D
  #shown: Surface | null = null

  constructor(
    readonly kit: CanvasKit,
    readonly element: HTMLCanvasElement,
  ) {
    // a canvas keeps the first kind of context that anybody asks for
    this.#screen = element.getContext('2d', { alpha: false })!
  }

  screen(width: number, height: number) {
    if (this.#shown) this.#forget(this.#shown)
    this.#shown = this.#make(width, height)
    return this.#shown
  }

  tile(side: number) {
    return this.#make(side, side)
  }

  /** Opaque pixels are copied to the screen a hundred times faster than others are blended. */
  #make(width: number, height: number): Surface | null {
    const { kit } = this
    const memory = kit.Malloc(Uint8Array, width * height * 4)
    const info = {
      width,
      height,
      alphaType: kit.AlphaType.Opaque,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: kit.ColorSpace.SRGB,
    }
    const surface = kit.MakeRasterDirectSurface(info, memory, width * 4)
    if (surface) this.#pixels.set(surface, { memory, width, height })
    else kit.Free(memory)
    return surface
  }

  release(tile: Surface) {
    tile.delete()
    this.#forget(tile)
  }

  #forget(surface: Surface) {
    const pixels = this.#pixels.get(surface)
    this.#pixels.delete(surface)
    if (pixels) this.kit.Free(pixels.memory)
  }

  present(screen: Surface) {
    const { memory, width, height } = this.#pixels.get(screen)!
    const { buffer, byteOffset, length } = memory.toTypedArray() as Uint8Array<ArrayBuffer>
    this.#screen.putImageData(
      new ImageData(new Uint8ClampedArray(buffer, byteOffset, length), width, height),
      0,
      0,
    )
  }

  /** Nearest pixels: it stands in for a moment only, and the library takes fifty times as long. */
  stretch(tile: Surface, x: number, y: number, side: number) {
    const from = this.#pixels.get(tile)!
    const to = this.#pixels.get(this.#shown!)!
    const source = words(from.memory)
    const target = words(to.memory)
    const left = Math.max(0, Math.round(x))
    const top = Math.max(0, Math.round(y))
    const right = Math.min(to.width, Math.round(x + side))
    const bottom = Math.min(to.height, Math.round(y + side))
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

  readonly pixels = (surface: Surface) => words(this.#pixels.get(surface)!.memory)

  abandon() {}

  close() {
    for (const surface of [...this.#pixels.keys()]) this.#forget(surface)
    this.#shown = null
  }
}

function words(memory: MallocObj): Uint32Array {
  const { buffer, byteOffset, length } = memory.toTypedArray()
  return new Uint32Array(buffer, byteOffset, length / 4)
}
