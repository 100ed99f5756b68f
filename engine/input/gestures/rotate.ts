import { multiply, rotation, roundRotation, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { Gesture, PointerInput } from '../../core-interfaces.ts'
import { transformInParent } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Matrix, Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { type ResizeHandle, type SelectionBox, selectionBox, sizeOnScreen } from '../selection-box.ts'

/** Rotates the selection around its middle, or around a centre that the user has chosen. */
export class RotateLayers implements Gesture {
  readonly label = 'Rotate'
  readonly #write: Write
  readonly #middle: Vector
  readonly #starts: { node: DocNode; matrix: Matrix }[]
  readonly #originalAngle: number
  #angle = 0

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly box: SelectionBox,
    readonly corner: ResizeHandle,
  ) {
    this.#middle = rotationCentreOf(it, box)
    this.#starts = rotatableLayers(box).map((node) => ({ node, matrix: it.doc.pageMatrix(node) }))
    this.#originalAngle = box.layers.length === 1 ? Math.atan2(box.matrix.m10, box.matrix.m00) : 0
    this.#write = it.steps.begin('gesture', 'Rotate')
  }

  get cursor() {
    return {
      kind: 'ROTATE',
      angle: rotationCursorAngle(this.it, this.box, this.corner) + (this.#angle * 180) / Math.PI,
    }
  }

  move(p: PointerInput) {
    const { it } = this
    const { x, y } = this.#middle
    const from = Math.atan2(this.press.page.y - y, this.press.page.x - x)
    let angle = Math.atan2(p.page.y - y, p.page.x - x) - from
    // the layer's resulting angle is rounded, not the angle of the drag
    const step = p.shift ? Math.PI / 12 : Math.PI / 180
    angle = Math.round((this.#originalAngle + angle) / step) * step - this.#originalAngle
    this.#angle = angle
    for (const { node, matrix } of this.#starts)
      rotateLayerAround(this.#write, node, matrix, angle, this.#middle)
    it.redraw()
  }

  finish() {}
}

const rotationCentreOf = (it: EngineInstance, { matrix, size }: SelectionBox): Vector =>
  it.turningPoint ?? transformPoint(matrix, size.x / 2, size.y / 2)

const rotatableLayers = ({ layers }: SelectionBox) =>
  layers.filter((layer) => !layer.containingInstance && !layer.get('locked')) as DocNode[]

/**
 * Rotates a layer clockwise by an angle in radians. `originalMatrix`: the layer's transform on the page when the drag
 * began.
 */
function rotateLayerAround(
  write: Write,
  node: DocNode,
  originalMatrix: Matrix,
  angle: number,
  { x, y }: Vector,
) {
  const parent = node.parent!
  const onPage = multiply(rotation(angle, x, y), originalMatrix)
  const transform = transformInParent(parent, onPage)
  write.setVisibleFields(node, { transform: roundRotation(transform) })
}

/** Rotates the selection clockwise by an angle in degrees, as part of the open undo step. */
export function rotateSelection(engine: EngineInstance, degrees: number) {
  const box = selectionBox(engine)
  const write = engine.steps.write
  if (!box || !write) return
  const middle = rotationCentreOf(engine, box)
  for (const node of rotatableLayers(box))
    rotateLayerAround(write, node, engine.doc.pageMatrix(node), (degrees * Math.PI) / 180, middle)
  engine.redraw()
}

/** Moves the centre around which the selection is rotated. */
export class MoveRotationCentre implements Gesture {
  readonly cursor = { kind: 'CROSSHAIR' }

  constructor(readonly it: EngineInstance) {}

  move(p: PointerInput) {
    this.it.turningPoint = p.page
    this.it.redraw()
  }

  finish() {}
}

export function rotationCursorAngle(it: EngineInstance, box: SelectionBox, { x, y }: ResizeHandle): number {
  return (Math.atan2(y, x) * 180) / Math.PI + sizeOnScreen(it, box).angle
}
