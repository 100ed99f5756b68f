import type { Canvas } from 'canvaskit-wasm'
import { contains, grown } from '../../src/shared/geometry/matrix.ts'
import { sceneOf } from '../scene/scenes.ts'
import type { PagePainter } from './page.ts'
import type { PixelRoom } from './pixels.ts'
import type { TilePainter } from './tile-painter.ts'
import { matrixOf, type Tiles, type View } from './tiles.ts'

/** Of the view: when less changes, mending tiles is less work. */
const MOST = 0.5

/**
 * Where the processor draws, steps that change most of the view are painted straight onto the canvas: copying pixels
 * there from tiles takes as long as painting a thousand small layers. The tiles catch up in the first frame in which
 * the page rests, so this is for steps that others follow, and for layers that are painted twice in next to no time.
 */
export class Straight {
  /** The last frame changed most of the view too. */
  #wide = false
  /** Whose tiles are behind what was seen. */
  #owed: View | null = null

  constructor(
    readonly painter: PagePainter,
    readonly tiles: Tiles,
    readonly tilePainter: TilePainter,
  ) {}

  /**
   * Answers whether the view is painted; `now`: what changed must show at once, null: nothing is mended now. `changed`:
   * something on the page did since the last frame.
   */
  draw(
    canvas: Canvas,
    view: View,
    color: Float32Array,
    room: PixelRoom | null,
    now: boolean | null,
    changed: boolean,
  ): boolean {
    const { page, scale, box } = view
    const { painter, tiles, tilePainter } = this
    const wide =
      changed &&
      now !== null &&
      room !== null &&
      tiles.shareDue(page.key, scale, box, now) > MOST &&
      !sceneOf(painter.it, page).damage.backdropsAt(box).length
    const owed = this.#owed
    const stays = !owed || (owed.page === page && owed.scale === scale && contains(box, owed.box))
    // an open step goes on; without `now`, a share is only due where painting takes next to nothing
    const straight = wide && (this.#wide || !now || painter.it.steps.open !== null) && stays
    this.#wide = wide
    if (!straight) {
      this.#owed = null
      // old pixels must not come back for a moment
      if (owed?.page === page && tiles.shareDue(page.key, owed.scale, owed.box, true)) {
        const paint = tilePainter.of(page, owed.scale, color)
        tiles.fill(page.key, owed.scale, owed.box, Number.POSITIVE_INFINITY, true, paint)
      }
      return false
    }
    this.#owed = view
    const { kit } = painter.it
    canvas.save()
    canvas.clipRect(kit.LTRBRect(room.left, room.top, room.right, room.bottom), kit.ClipOp.Intersect, false)
    tilePainter.clear(canvas, room, color)
    painter.paint(canvas, page, grown(box, 1 / scale), matrixOf(view), 0, Number.POSITIVE_INFINITY, room)
    canvas.restore()
    return true
  }
}
