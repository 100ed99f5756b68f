import type { Canvas, Surface } from 'canvaskit-wasm'
import { grown, overlaps } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box } from '../layer.ts'
import { LEAST_SIGMA } from '../look/effects.ts'
import { sceneOf } from '../scene/scenes.ts'
import { TILE } from './grid.ts'
import { type PagePainter, placed } from './page.ts'
import { fillWhole, type PixelRoom, touch, wordAt } from './pixels.ts'
import type { Surfaces } from './surfaces.ts'
import type { PaintTile } from './tiles.ts'

/** Device pixels that a tile is painted beyond its edges at most. */
export const MOST_MARGIN = 256
/** A blur reaches four times its σ. */
const LEAST_REACH = 4 * LEAST_SIGMA

/** Paints parts of tiles so that no edge between two of them shows. */
export class TilePainter {
  /** Tiles painted into so far. */
  painted = 0
  /** The larger surface of a tile that isn't finished. */
  #wide: { surface: Surface; tile: Surface } | null = null
  /** The page's colour, and a pixel of it. */
  #ground: { color: Float32Array; word: number } | null = null

  constructor(
    readonly painter: PagePainter,
    readonly surfaces: Surfaces,
  ) {}

  of(page: DocNode, scale: number, color: Float32Array): PaintTile {
    const { it } = this.painter
    const paint: PaintTile = (surface, region, tile, from, until) => {
      this.painted++
      const into = surface.getCanvas()
      // the changed part of the tile in whole pixels
      const left = Math.max(0, Math.floor((region.x - tile.x) * scale))
      const top = Math.max(0, Math.floor((region.y - tile.y) * scale))
      const right = Math.min(TILE, Math.ceil((region.x + region.width - tile.x) * scale))
      const bottom = Math.min(TILE, Math.ceil((region.y + region.height - tile.y) * scale))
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
          // blurs of what lies under a layer read beyond the edge: painted on more room, then cut
          const room = grown(part, margin / scale)
          const goesOn = from > 0 && this.#wide?.tile === surface
          const wide = goesOn ? this.#wide!.surface : this.#widen(surface, room, scale, color)
          if (!wide) return -1
          const canvas = wide.getCanvas()
          const memory = this.#memoryOf(wide, 0, 0, wide.width(), wide.height())
          if (memory && goesOn) touch(it.kit, canvas, memory)
          const reached = this.painter.paint(
            canvas,
            page,
            room,
            placed(scale, room),
            goesOn ? from : 0,
            until,
            memory,
          )
          const image = wide.makeImageSnapshot()
          into.drawImage(image, left - margin, top - margin)
          image.delete()
          if (reached < 0) this.release()
          return reached
        }
        const room = this.#memoryOf(surface, left, top, right, bottom)
        if (!from) this.clear(into, room, color)
        if (room && from) touch(it.kit, into, room)
        // hairlines and smoothed edges leave a trace in the pixel beside their box
        return this.painter.paint(into, page, grown(part, 1 / scale), placed(scale, tile), from, until, room)
      } finally {
        into.restore()
      }
    }
    paint.looksBeyond = (region) => this.#marginFor(page, region, scale) > 0
    return paint
  }

  /** A surface's own pixels within these edges, where they lie in memory. */
  #memoryOf(surface: Surface, left: number, top: number, right: number, bottom: number): PixelRoom | null {
    const { pixels } = this.surfaces
    return pixels ? { renew: () => pixels(surface), width: surface.width(), left, top, right, bottom } : null
  }

  /** Memory is filled sooner than the library clears it, once that has said what the colour is there. */
  clear(canvas: Canvas, room: PixelRoom | null, color: Float32Array) {
    if (room && this.#ground?.color === color) return fillWhole(room, this.#ground.word)
    canvas.clear(color)
    if (room) this.#ground = { color, word: wordAt(room) }
  }

  #widen(tile: Surface, room: Box, scale: number, color: Float32Array): Surface | null {
    this.release()
    const surface = this.surfaces.sheet(Math.round(room.width * scale), Math.round(room.height * scale))
    surface?.getCanvas().clear(color)
    this.#wide = surface && { surface, tile }
    return surface
  }

  /** Device pixels needed around a part of the page, 0 when nothing in it looks beyond. */
  #marginFor(page: DocNode, part: Box, scale: number): number {
    let margin = 0
    for (const { box, reach } of sceneOf(this.painter.it, page).damage.backdropsAt(part, LEAST_REACH / scale))
      if (overlaps(box, part)) margin = Math.max(margin, reach * scale + 1)
    return Math.min(MOST_MARGIN, Math.ceil(margin))
  }

  release() {
    if (this.#wide) this.surfaces.release(this.#wide.surface)
    this.#wide = null
  }
}
