import { apply, invert, multiply, rotation } from '../../doc/matrix.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { PointerInput } from '../../kernel.ts'
import type { Matrix, Vector } from '../../layer.ts'
import type { DocWrite } from '../../steps/write.ts'
import { type Handle, type SelectionBox, screenBox } from '../box.ts'
import type { Gesture } from '../gesture.ts'

/** Turns the selection about its middle, or about the point shown for it. */
export class Rotating implements Gesture {
  readonly label = 'Rotate'
  readonly #write: DocWrite
  readonly #middle: Vector
  readonly #starts: { node: DocNode; matrix: Matrix }[]
  readonly #turned: number
  #angle = 0

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly box: SelectionBox,
    readonly corner: Handle,
  ) {
    this.#middle = it.turningPoint ?? apply(box.matrix, box.size.x / 2, box.size.y / 2)
    const nodes = box.layers.filter((layer) => !layer.holder && !layer.get('locked')) as unknown as DocNode[]
    this.#starts = nodes.map((node) => ({ node, matrix: it.doc.pageMatrix(node) }))
    this.#turned = box.layers.length === 1 ? Math.atan2(box.matrix.m10, box.matrix.m00) : 0
    this.#write = it.steps.begin('gesture', 'Rotate')
  }

  get cursor() {
    return {
      kind: 'ROTATE',
      angle: turnAngle(this.it, this.box, this.corner) + (this.#angle * 180) / Math.PI,
    }
  }

  move(p: PointerInput) {
    const { it } = this
    const { x, y } = this.#middle
    const from = Math.atan2(this.press.page.y - y, this.press.page.x - x)
    let angle = Math.atan2(p.page.y - y, p.page.x - x) - from
    // steps of the shown angle, not of the drag
    const step = p.shift ? Math.PI / 12 : Math.PI / 180
    angle = Math.round((this.#turned + angle) / step) * step - this.#turned
    this.#angle = angle
    const turn = rotation(angle, x, y)
    for (const { node, matrix } of this.#starts) {
      const parent = node.parent!
      const onPage = multiply(turn, matrix)
      const transform =
        parent.type === 'CANVAS' ? onPage : multiply(invert(it.doc.pageMatrix(parent)), onPage)
      this.#write.setShown(node, { transform })
    }
    it.redraw()
  }

  release() {}
}

/** Moves the point that the selection is turned about. */
export class TurningPoint implements Gesture {
  readonly cursor = { kind: 'CROSSHAIR' }

  constructor(readonly it: EngineInstance) {}

  move(p: PointerInput) {
    this.it.turningPoint = p.page
    this.it.redraw()
  }

  release() {}
}

export function turnAngle(it: EngineInstance, box: SelectionBox, { x, y }: Handle): number {
  return (Math.atan2(y, x) * 180) / Math.PI + screenBox(it, box).angle
}
