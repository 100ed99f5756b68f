import type { Canvas, Surface } from 'canvaskit-wasm'
import { boxesOverlap, expandBox } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box } from '../layer.ts'
import { MIN_VISIBLE_SIGMA } from '../look/effects.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { fillPixels, firstPixelOf, notifyOfMemoryWrite, type WritablePixels } from './memory-drawing.ts'
import { type PagePainter, pageToCanvasMatrix } from './page-painter.ts'
import type { Surfaces } from './surfaces.ts'
import { TILE_SIZE } from './tile-grid.ts'
import type { PaintTile } from './tiles.ts'

/** Maximum number of device pixels that are painted beyond a tile's edges so that blurs look right. */
export const MAX_MARGIN = 256
/** Smallest reach of a blur that needs pixels beyond the tile's edge. A blur reaches four times its σ. */
const LEAST_REACH = 4 * MIN_VISIBLE_SIGMA

/** Paints parts of tiles in such a way that the edges between tiles are invisible. */
export class TilePainter {
  /** Number of times that a tile, or a part of one, has been painted. */
  paintedCount = 0
  /**
   * The surface for a tile with background blurs that is painted over several frames. It is larger than the tile,
   * because the blurs need pixels beyond the tile's edges.
   */
  #enlarged: { surface: Surface; tile: Surface } | null = null
  /** The page's colour, and the pixel value that the drawing library produces for it. */
  #background: { color: Float32Array; word: number } | null = null

  constructor(
    readonly painter: PagePainter,
    readonly surfaces: Surfaces,
  ) {}

  createTilePainter(page: DocNode, scale: number, pageColor: Float32Array): PaintTile {
    const { it } = this.painter
    const paint: PaintTile = (surface, region, tile, from, until) => {
      this.paintedCount++
      const into = surface.getCanvas()
      // the changed part of the tile in whole pixels
      const left = Math.max(0, Math.floor((region.x - tile.x) * scale))
      const top = Math.max(0, Math.floor((region.y - tile.y) * scale))
      const right = Math.min(TILE_SIZE, Math.ceil((region.x + region.width - tile.x) * scale))
      const bottom = Math.min(TILE_SIZE, Math.ceil((region.y + region.height - tile.y) * scale))
      const part = {
        x: tile.x + left / scale,
        y: tile.y + top / scale,
        width: (right - left) / scale,
        height: (bottom - top) / scale,
      }
      const margin = this.#marginFor(page, part, scale)
      into.save()
      try {
        into.clipRect(it.kit.LTRBRect(left, top, right, bottom), it.kit.ClipOp.Intersect, false)
        if (margin) {
          // background blurs read pixels beyond the edge, so paint a larger area and cut it
          const room = expandBox(part, margin / scale)
          const goesOn = from > 0 && this.#enlarged?.tile === surface
          const wide = goesOn
            ? this.#enlarged!.surface
            : this.#createEnlarged(surface, room, scale, pageColor)
          if (!wide) return -1
          const canvas = wide.getCanvas()
          const memory = this.#writableMemoryOf(wide, 0, 0, wide.width(), wide.height())
          if (memory && goesOn) notifyOfMemoryWrite(it.kit, canvas, memory)
          const reached = this.painter.paint(
            canvas,
            page,
            room,
            pageToCanvasMatrix(scale, room),
            goesOn ? from : 0,
            until,
            memory,
          )
          const image = wide.makeImageSnapshot()
          into.drawImage(image, left - margin, top - margin)
          image.delete()
          if (reached < 0) this.releaseEnlarged()
          return reached
        }
        const room = this.#writableMemoryOf(surface, left, top, right, bottom)
        if (!from) this.fillBackground(into, room, pageColor)
        if (room && from) notifyOfMemoryWrite(it.kit, into, room)
        // include the next pixel: hairlines and smoothed edges can reach one pixel beyond their box
        return this.painter.paint(
          into,
          page,
          expandBox(part, 1 / scale),
          pageToCanvasMatrix(scale, tile),
          from,
          until,
          room,
        )
      } finally {
        into.restore()
      }
    }
    paint.needsSurroundings = (region) => this.#marginFor(page, region, scale) > 0
    return paint
  }

  /** Returns part of a surface as writable memory, or null when the graphics card holds the pixels. */
  #writableMemoryOf(
    surface: Surface,
    left: number,
    top: number,
    right: number,
    bottom: number,
  ): WritablePixels | null {
    const { pixels } = this.surfaces
    return pixels ? { renew: () => pixels(surface), width: surface.width(), left, top, right, bottom } : null
  }

  /**
   * Fills a surface with the page's colour. Writing directly to memory is quicker than the drawing library. The library
   * is used only once per colour, to find out the colour's pixel value.
   */
  fillBackground(canvas: Canvas, target: WritablePixels | null, pageColor: Float32Array) {
    if (target && this.#background?.color === pageColor) return fillPixels(target, this.#background.word)
    canvas.clear(pageColor)
    if (target) this.#background = { color: pageColor, word: firstPixelOf(target) }
  }

  #createEnlarged(tile: Surface, room: Box, scale: number, color: Float32Array): Surface | null {
    this.releaseEnlarged()
    const surface = this.surfaces.createSurface(
      Math.round(room.width * scale),
      Math.round(room.height * scale),
    )
    surface?.getCanvas().clear(color)
    this.#enlarged = surface && { surface, tile }
    return surface
  }

  /**
   * Returns how many device pixels around a part of the page must be painted too, because blurs or glass effects in
   * that part show them.
   */
  #marginFor(page: DocNode, part: Box, scale: number): number {
    let margin = 0
    for (const { box, reach } of pageSceneOf(this.painter.it, page).repaintAreas.backdropLayersNear(
      part,
      LEAST_REACH / scale,
    ))
      if (boxesOverlap(box, part)) margin = Math.max(margin, reach * scale + 1)
    return Math.min(MAX_MARGIN, Math.ceil(margin))
  }

  releaseEnlarged() {
    if (this.#enlarged) this.surfaces.release(this.#enlarged.surface)
    this.#enlarged = null
  }
}
