import type { Canvas } from 'canvaskit-wasm'
import { boxContains, expandBox } from '../../src/shared/geometry/matrix.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import type { WritablePixels } from './memory-drawing.ts'
import type { PagePainter } from './page-painter.ts'
import type { TilePainter } from './tile-painter.ts'
import { type PageView, pageToCanvas, type TileCache } from './tiles.ts'

/**
 * How much of the view must have changed to be painted directly onto the canvas, as a share of its area. After smaller
 * changes, repainting parts of the tiles is quicker.
 */
const MOST = 0.5

/**
 * Paints the view directly onto the canvas instead of through tiles, after large changes and without a graphics card.
 * Copying tiles to the canvas would then take as long as painting a thousand small layers.
 * The tiles still have to be updated in the first frame without changes. So painting directly pays off only while
 * changes follow each other, or where painting takes almost no time.
 */
export class DirectPainter {
  /** Whether the last frame changed most of the view too. */
  #changedWidely = false
  /** The view that was painted directly, while its tiles are still out of date. */
  #outdatedView: PageView | null = null

  constructor(
    readonly painter: PagePainter,
    readonly tiles: TileCache,
    readonly tilePainter: TilePainter,
  ) {}

  /**
   * Paints the view directly if that is quicker, and returns whether it did. `now`: true if changes must show at once,
   * null if no tiles may be repainted in this frame. `changed`: whether anything on the page changed since the last
   * frame.
   */
  drawIfQuicker(
    canvas: Canvas,
    view: PageView,
    color: Float32Array,
    room: WritablePixels | null,
    now: boolean | null,
    changed: boolean,
  ): boolean {
    const { page, scale, box } = view
    const { painter, tiles, tilePainter } = this
    const hasChangedWidely =
      changed &&
      now !== null &&
      room !== null &&
      tiles.outdatedShare(page.key, scale, box, now) > MOST &&
      !pageSceneOf(painter.it, page).repaintAreas.backdropLayersNear(box).length
    const outdatedView = this.#outdatedView
    const coversOutdatedView =
      !outdatedView ||
      (outdatedView.page === page && outdatedView.scale === scale && boxContains(box, outdatedView.box))
    // Painting directly pays off if more changes will follow, as while an undo step is open. It also pays off if
    // changes needn't show at once: `outdatedShare` then only counts tiles that are painted in almost no time.
    const paintsDirectly =
      hasChangedWidely &&
      (this.#changedWidely || !now || painter.it.steps.open !== null) &&
      coversOutdatedView
    this.#changedWidely = hasChangedWidely
    if (!paintsDirectly) {
      this.#outdatedView = null
      // update the tiles that were skipped, because their old pixels would be visible for a moment
      if (
        outdatedView?.page === page &&
        tiles.outdatedShare(page.key, outdatedView.scale, outdatedView.box, true)
      ) {
        const paint = tilePainter.createTilePainter(page, outdatedView.scale, color)
        tiles.fill(page.key, outdatedView.scale, outdatedView.box, Number.POSITIVE_INFINITY, true, paint)
      }
      return false
    }
    this.#outdatedView = view
    const { kit } = painter.it
    canvas.save()
    canvas.clipRect(kit.LTRBRect(room.left, room.top, room.right, room.bottom), kit.ClipOp.Intersect, false)
    tilePainter.fillBackground(canvas, room, color)
    painter.paint(
      canvas,
      page,
      expandBox(box, 1 / scale),
      pageToCanvas(view),
      0,
      Number.POSITIVE_INFINITY,
      room,
    )
    canvas.restore()
    return true
  }
}
