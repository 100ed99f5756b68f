import type { Canvas } from 'canvaskit-wasm'
import { boundsOf, cut, grown, invert } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import { hasStroke } from '../look/stroke.ts'
import { TILE } from '../paint/grid.ts'
import { placed } from '../paint/page.ts'
import type { Surfaces } from '../paint/surfaces.ts'
import { Tiles } from '../paint/tiles.ts'
import type { Run } from './run.ts'
import { isFixed } from './scrolls.ts'
import { ltrb, type Shown } from './shown.ts'

/** Of each frame, for what the next ones will uncover. */
const AHEAD_MS = 6
/** What is painted ahead is painted in strips, so that no frame waits for a whole tile. */
const STRIPS = 4
const STRIP = TILE / STRIPS

/** Paints a design without some layers into a room of device pixels. */
type Paint = (canvas: Canvas, matrix: Matrix, room: Box, without: ReadonlySet<Layer>) => void

/** Pixels of long screens: a scroll copies them, and paints only what comes into view. */
export class KeptPixels {
  readonly #tiles: Tiles
  #used = 0
  /** The design that has tiles. */
  #node: DocNode | null = null
  #ground = ''
  /** What the next frames will uncover, as long as some of that isn't painted. */
  #ahead: (() => boolean) | null = null

  constructor(
    readonly run: Run,
    readonly surfaces: Surfaces,
  ) {
    this.#tiles = new Tiles(run.it.kit, surfaces, true)
  }

  /**
   * The layers that stay while the rest scrolls, to be painted over that; null when the design has to be painted
   * itself: it changes, it doesn't scroll, or something else in it lies elsewhere.
   */
  fixedIn({ node, overlay, most }: Shown): readonly Layer[] | null {
    if (overlay || !(most.x > 0 || most.y > 0)) return null
    const shown = paintOrder(node, node.children).filter((child) => child.get('visible'))
    const first = shown.findIndex(isFixed)
    const fixed = first < 0 ? [] : shown.slice(first)
    // what lies in front of a fixed layer goes over it
    if (!fixed.every(isFixed) || shown.some((child) => child.get('mask'))) return null
    // so does the design's border, and its looks as a whole count for all that is in it
    if (fixed.length && (hasStroke(node) || node.get('opacity') < 1 || node.get('effects').length))
      return null
    return fixed
  }

  /** `part`: of the canvas, where the design shows; `matrix` leads from the design there, at whole pixels. */
  draw(
    canvas: Canvas,
    { node }: Shown,
    matrix: Matrix,
    part: Box,
    ground: Float32Array,
    without: ReadonlySet<Layer>,
    paint: Paint,
  ) {
    const { m00: scale, m02: x, m12: y } = matrix
    // every tile has it under its layers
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
          const room = { x: 0, y: strip * STRIP, width: TILE, height: STRIP }
          into.save()
          into.clipRect(ltrb(room), this.run.it.kit.ClipOp.Intersect, false)
          into.clear(ground)
          paint(into, placed(scale, tile), room, without)
          into.restore()
        }
        return -1
      })
    fill(grown(box, -1e-6), Number.POSITIVE_INFINITY)
    // a pixel that lies on the edge by a hair isn't copied
    const inner = grown(box, -1e-5)
    this.#tiles.draw(canvas, { page: node, box: inner, scale, x, y }, ground, () => {})
    this.#used = performance.now()
    const { x: width, y: height } = node.laid.size
    const around = cut(grown(box, TILE / scale), { x: 0, y: 0, width, height })
    this.#ahead = () => fill(around, performance.now() + AHEAD_MS)
    this.goOn()
  }

  /** Paints some more of what lies around the view. */
  goOn() {
    if (this.#ahead?.()) this.#ahead = null
  }

  get unfinished(): boolean {
    return this.#ahead !== null
  }

  /** Layers look different in these boxes of the page; null: anywhere. */
  harm(shown: readonly Shown[], boxes: readonly Box[] | null) {
    const node = this.#node
    if (!node) return
    // nobody watches what changes in a design that isn't on show
    if (!shown.some((one) => one.node === node)) return this.#forget()
    const inside = invert(node.doc.pageMatrix(node))
    const own = boxes?.map(({ x, y, width, height }) => boundsOf(inside, x, y, width, height))
    this.#tiles.harm(node.key, own ?? null)
  }

  #forget() {
    this.#node = null
    this.#ahead = null
    this.#tiles.clear()
  }

  /** Lets go of what nobody scrolled for a while. */
  sweep(since: number) {
    if (this.#used > since) return
    this.#forget()
    this.#tiles.sweep()
  }

  end() {
    this.#tiles.destroy()
  }
}
