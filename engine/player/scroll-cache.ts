import type { Canvas } from 'canvaskit-wasm'
import { expandBox, intersectBoxes, invert, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { hasStroke } from '../look/stroke.ts'
import { pageToCanvasMatrix } from '../paint/page-painter.ts'
import type { Surfaces } from '../paint/surfaces.ts'
import { TILE_SIZE } from '../paint/tile-grid.ts'
import { TileCache } from '../paint/tiles.ts'
import type { PrototypeRun } from './run.ts'
import { isFixed } from './scroll-offsets.ts'
import { toNativeRect, type VisibleScreen } from './visible-designs.ts'

/** Milliseconds per frame for painting parts that scrolling will uncover next. */
const AHEAD_MS = 6
/** Number of strips that a tile is painted in, so that no frame has to wait for a whole tile. */
const STRIPS = 4
const STRIP = TILE_SIZE / STRIPS

/** Paints a screen into the area `room`, in device pixels. The layers in `without` are left out. */
type Paint = (canvas: Canvas, matrix: Matrix, room: Box, without: ReadonlySet<Layer>) => void

/** Cached pixels of long screens. Scrolling copies them and paints only what comes into view. */
export class ScrollCache {
  readonly #tiles: TileCache
  #used = 0
  /** The screen that the cached tiles belong to. */
  #node: DocNode | null = null
  #ground = ''
  /** Paints parts that scrolling may uncover next. Null when all are painted. */
  #ahead: (() => boolean) | null = null

  constructor(
    readonly run: PrototypeRun,
    readonly surfaces: Surfaces,
  ) {
    this.#tiles = new TileCache(run.it.kit, surfaces, true)
  }

  /**
   * Returns a screen's fixed layers, which stay in place while it scrolls and are painted over the cached pixels.
   * Returns null if the screen can't be cached, for example because it doesn't scroll.
   */
  fixedLayersIfCacheable({ node, overlay, most }: VisibleScreen): readonly Layer[] | null {
    if (overlay || !(most.x > 0 || most.y > 0)) return null
    const shown = childrenInPaintOrder(node, node.children).filter((child) => child.get('visible'))
    const first = shown.findIndex(isFixed)
    const fixed = first < 0 ? [] : shown.slice(first)
    // fixed layers are painted last, so this only works if no other layer is in front of them
    if (!fixed.every(isFixed) || shown.some((child) => child.get('mask'))) return null
    // the screen's border would have to be painted over its fixed layers, and its opacity and effects would have to
    // include them
    if (fixed.length && (hasStroke(node) || node.get('opacity') < 1 || node.get('effects').length))
      return null
    return fixed
  }

  /**
   * Draws a screen from cached pixels. `part` is its visible area on the canvas. `matrix` is the transform from the
   * screen to the canvas, aligned to whole pixels.
   */
  draw(
    canvas: Canvas,
    { node }: VisibleScreen,
    matrix: Matrix,
    part: Box,
    ground: Float32Array,
    without: ReadonlySet<Layer>,
    paint: Paint,
  ) {
    const { m00: scale, m02: x, m12: y } = matrix
    // tiles contain the background colour, so they are dropped when it changes
    if (ground.join() !== this.#ground || node !== this.#node) this.#tiles.clear()
    this.#ground = ground.join()
    this.#node = node
    const box = {
      x: (part.x - x) / scale,
      y: (part.y - y) / scale,
      width: part.width / scale,
      height: part.height / scale,
    }
    const fill = (view: Box, until: number) =>
      this.#tiles.fill(node.key, scale, view, until, true, (surface, _, tile, from, until) => {
        const into = surface.getCanvas()
        for (let strip = from; strip < STRIPS; strip++) {
          if (strip > from && performance.now() > until) return strip
          const room = { x: 0, y: strip * STRIP, width: TILE_SIZE, height: STRIP }
          into.save()
          into.clipRect(toNativeRect(room), this.run.it.kit.ClipOp.Intersect, false)
          into.clear(ground)
          paint(into, pageToCanvasMatrix(scale, tile), room, without)
          into.restore()
        }
        return -1
      })
    fill(expandBox(box, -1e-6), Number.POSITIVE_INFINITY)
    // shrink the area slightly, so that rounding errors don't add another row of pixels
    const inner = expandBox(box, -1e-5)
    this.#tiles.draw(canvas, { page: node, box: inner, scale, x, y }, ground, () => {})
    this.#used = performance.now()
    const { x: width, y: height } = node.laid.size
    const around = intersectBoxes(expandBox(box, TILE_SIZE / scale), { x: 0, y: 0, width, height })
    this.#ahead = () => fill(around, performance.now() + AHEAD_MS)
    this.continuePainting()
  }

  /** Paints another part of the area around the visible one, which scrolling may uncover next. */
  continuePainting() {
    if (this.#ahead?.()) this.#ahead = null
  }

  get unfinished(): boolean {
    return this.#ahead !== null
  }

  /** Marks areas of the page as changed, so that their cached pixels are painted again. Null marks everything. */
  invalidateAreas(visibleScreens: readonly VisibleScreen[], pageAreas: readonly Box[] | null) {
    const node = this.#node
    if (!node) return
    // drop the pixels of a screen that is no longer shown, because its changes aren't tracked
    if (!visibleScreens.some((one) => one.node === node)) return this.#dropPixels()
    const inside = invert(node.doc.pageMatrix(node))
    const own = pageAreas?.map(({ x, y, width, height }) => transformedBounds(inside, x, y, width, height))
    this.#tiles.markChanged(node.key, own ?? null)
  }

  #dropPixels() {
    this.#node = null
    this.#ahead = null
    this.#tiles.clear()
  }

  /** Releases the pixels if they haven't been used since the given time. */
  releaseIfUnusedSince(time: number) {
    if (this.#used > time) return
    this.#dropPixels()
    this.#tiles.releaseUnused()
  }

  end() {
    this.#tiles.destroy()
  }
}
