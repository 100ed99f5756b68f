import type { Canvas, Surface } from 'canvaskit-wasm'
import type { DocNode } from '../doc/node.ts'
import type { Box, Vector } from '../layer.ts'
import { type PagePainter, pageToCanvasMatrix } from './page-painter.ts'
import type { Surfaces } from './surfaces.ts'
import type { PageView } from './tiles.ts'

/** How far dragged layers are painted beyond the view's edges, as a share of the view's shorter side. */
const MARGIN = 0.25

interface Sheet {
  readonly surface: Surface
  readonly box: Box
  /** Device pixels that the image extends beyond each edge of the view. */
  readonly margin: number
  /** Index of the layer to continue painting with, or −1 when the image is complete. */
  next: number
}

/**
 * Two images that are shown while more layers are dragged than a frame can paint. One shows the page without the
 * dragged layers, the other one shows these layers and moves over the page. Until the pointer rests, the dragged layers
 * appear in front of everything.
 */
export class DragImage {
  readonly #start: Vector
  readonly #inOrder: DocNode[]

  /** Creates the surfaces for both images. Returns null if there isn't enough memory for them. */
  static create(
    painter: PagePainter,
    surfaces: Surfaces,
    view: PageView,
    nodes: readonly DocNode[],
  ): DragImage | null {
    const { box, scale, x, y } = view
    const sheet = (margin: number): Sheet | null => {
      const width = Math.ceil(box.width * scale) + 2 * margin
      const height = Math.ceil(box.height * scale) + 2 * margin
      const surface = surfaces.createSurface(width, height, margin > 0)
      const covered = {
        x: -(x + margin) / scale,
        y: -(y + margin) / scale,
        width: width / scale,
        height: height / scale,
      }
      return surface && { surface, box: covered, margin, next: 0 }
    }
    const ground = sheet(0)
    const load = ground && sheet(Math.ceil(Math.min(box.width, box.height) * scale * MARGIN))
    if (ground && load) return new DragImage(painter, surfaces, view, nodes, ground, load)
    if (ground) surfaces.release(ground.surface)
    return null
  }

  private constructor(
    private readonly painter: PagePainter,
    private readonly surfaces: Surfaces,
    private readonly view: PageView,
    private readonly nodes: readonly DocNode[],
    private readonly ground: Sheet,
    private readonly load: Sheet,
  ) {
    this.#start = this.#place
    this.#inOrder = nodes.toSorted((a, b) => a.paintIndex - b.paintIndex)
  }

  get #place(): Vector {
    const { m02, m12 } = this.painter.it.doc.pageMatrix(this.nodes[0]!)
    return { x: m02, y: m12 }
  }

  /** How far the layers have been dragged since the images were created, in page units. */
  get #draggedDistance(): Vector {
    const { x, y } = this.#place
    return { x: x - this.#start.x, y: y - this.#start.y }
  }

  get isComplete(): boolean {
    return this.ground.next === -1 && this.load.next === -1
  }

  /**
   * Whether the drag may have brought layers into view that weren't painted in the image, because they were outside the
   * view before.
   */
  get lacksVisibleLayers(): boolean {
    const { x, y } = this.#draggedDistance
    return Math.max(Math.abs(x), Math.abs(y)) * this.view.scale > this.load.margin
  }

  isValidFor({ page, box, scale, x, y }: PageView, nodes = this.nodes): boolean {
    const own = this.view
    const sameView =
      own.scale === scale &&
      own.x === x &&
      own.y === y &&
      own.box.width === box.width &&
      own.box.height === box.height
    return sameView && nodes === this.nodes && nodes[0]!.page === page
  }

  /** Continues painting the two images until the given time. */
  continuePainting(deadline: number, pageColor: Float32Array) {
    const { painter, ground, load } = this
    const { page, scale } = this.view
    if (ground.next >= 0) {
      const canvas = ground.surface.getCanvas()
      if (!ground.next) canvas.clear(pageColor)
      ground.next = painter.paintWithout(this.nodes, () =>
        painter.paint(canvas, page, ground.box, pageToCanvasMatrix(scale, ground.box), ground.next, deadline),
      )
    }
    if (ground.next >= 0 || load.next < 0) return
    const canvas = load.surface.getCanvas()
    if (!load.next) canvas.clear(painter.it.kit.TRANSPARENT)
    // the layers keep moving while they are painted, so use their current position
    const way = this.#draggedDistance
    const box = { ...load.box, x: load.box.x + way.x, y: load.box.y + way.y }
    load.next = painter.paintOnly(
      canvas,
      page,
      this.#inOrder,
      box,
      pageToCanvasMatrix(scale, box),
      load.next,
      deadline,
    )
  }

  draw(canvas: Canvas) {
    const { scale } = this.view
    const { x, y } = this.#draggedDistance
    this.surfaces.drawOnScreen(canvas, this.ground.surface, 0, 0)
    this.surfaces.drawOnScreen(
      canvas,
      this.load.surface,
      Math.round(x * scale) - this.load.margin,
      Math.round(y * scale) - this.load.margin,
    )
  }

  destroy() {
    for (const sheet of [this.ground, this.load]) this.surfaces.release(sheet.surface)
  }
}
