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

/**
 * Draws with the processor, for computers whose "graphics card" is a program: the same pictures in a fraction of the
 * time that program takes.
 */
export class MemorySurfaces implements Surfaces {
  readonly raster = true
  readonly #memory = new Map<Surface, MallocObj>()

  constructor(
    readonly kit: CanvasKit,
    readonly element: HTMLCanvasElement,
  ) {
    // a canvas keeps the first kind of context that anybody asks for
    element.getContext('2d', { alpha: false })
  }

  screen() {
    return this.kit.MakeSWCanvasSurface(this.element)
  }

  /** Opaque pixels are copied to the screen a hundred times faster than others are blended. */
  tile(side: number) {
    const { kit } = this
    const memory = kit.Malloc(Uint8Array, side * side * 4)
    const info = {
      width: side,
      height: side,
      alphaType: kit.AlphaType.Opaque,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: kit.ColorSpace.SRGB,
    }
    const surface = kit.MakeRasterDirectSurface(info, memory, side * 4)
    if (surface) this.#memory.set(surface, memory)
    else kit.Free(memory)
    return surface
  }

  release(tile: Surface) {
    const memory = this.#memory.get(tile)
    tile.delete()
    this.#memory.delete(tile)
    if (memory) this.kit.Free(memory)
  }

  abandon() {}
  close() {}
}
