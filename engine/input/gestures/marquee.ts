import { boxContains, boxesOverlap } from '../../../src/shared/geometry/matrix.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import { boundingBoxOnPage } from '../../doc/layer-tree.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box, Layer } from '../../layer.ts'
import { isClickThroughContainer } from '../pick-layers.ts'

/**
 * Selects the layers that a dragged rectangle touches, already during the drag. `ground` is the container in which the
 * drag began. Only layers inside it can be selected.
 */
export class SelectWithMarquee implements Gesture {
  #box: Box = { x: 0, y: 0, width: 0, height: 0 }
  readonly #before: readonly string[]

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly ground: Layer,
  ) {
    this.#before = it.shownSelection
  }

  move(p: PointerInput) {
    const { page } = this.press
    this.#box = {
      x: Math.min(page.x, p.page.x),
      y: Math.min(page.y, p.page.y),
      width: Math.abs(p.page.x - page.x),
      height: Math.abs(p.page.y - page.y),
    }
    const found: string[] = []
    const visit = (parent: Layer) => {
      for (const layer of parent.children) {
        if (!layer.get('visible') || layer.get('locked')) continue
        const box = boundingBoxOnPage(layer)
        if (!boxesOverlap(box, this.#box)) continue
        // A container that lets clicks through to its children is only selected if it is completely inside the
        // rectangle. Otherwise its children can be selected.
        const surround = p.primary ? layer.children.length > 0 : isClickThroughContainer(this.it, layer)
        if (surround && !boxContains(this.#box, box)) visit(layer)
        else found.push(layer.id)
      }
    }
    visit(this.ground)
    this.it.select(p.shift ? [...new Set([...this.#before, ...found])] : found)
  }

  finish() {}

  cancel() {
    this.it.select(this.#before)
  }

  draw(pen: ChromePen) {
    const a = this.it.toScreen(this.#box.x, this.#box.y)
    const { zoom } = this.it.camera
    pen.drawRect(
      { x: a.x, y: a.y, width: this.#box.width * zoom, height: this.#box.height * zoom },
      'marqueeFill',
      'marqueeStroke',
    )
  }
}
