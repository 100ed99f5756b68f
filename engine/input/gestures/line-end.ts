/*
 * Recomputes a straight line from its two ends on the page at the press, and the pointer's
 * movement since then. Each move snaps the dragged end, finds angle and length from the point that
 * stays in place, builds a page matrix from them, and converts it to the parent's coordinates
 * before writing size and transform together.
 */
import {
  invert,
  multiply,
  transformPoint,
  withoutStretchAndSkew,
} from '../../../src/shared/geometry/matrix.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import type { DocNode } from '../../doc/node.ts'
import { hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { type ResizeHandle, type SelectionBox, sizeOnScreen } from '../selection-box.ts'
import { Snapping } from '../snapping.ts'

const STEP = Math.PI / 4

/**
 * Returns the selected layer if it is a single straight line, whose ends can be dragged. While an animation is shown,
 * this returns null, and the line is resized like any other layer.
 */
export function selectedStraightLine(engine: EngineInstance, { layers, size }: SelectionBox): DocNode | null {
  const [layer] = layers
  return layers.length === 1 && layer!.get('type') === 'LINE' && !size.y && !engine.doc.animation?.shows
    ? layer!.node
    : null
}

/**
 * Drags one end of a straight line. The other end stays in place. With Alt, the middle of the line stays in place
 * instead.
 */
export class DragLineEnd implements Gesture {
  readonly label = 'Resize'
  readonly sizes = true
  readonly cursor
  readonly #write: Write
  readonly #snap: Snapping
  /**
   * Both ends are page positions from the press and never change, so repeated moves don't add up
   * rounding errors.
   */
  readonly #moved: Vector
  readonly #fixed: Vector

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly node: DocNode,
    readonly box: SelectionBox,
    readonly handle: ResizeHandle,
  ) {
    this.#write = it.steps.begin('gesture', this.label)
    const ends = [transformPoint(box.matrix, 0, 0), transformPoint(box.matrix, box.size.x, 0)] as const
    ;[this.#fixed, this.#moved] = handle.x < 0 ? [ends[1], ends[0]] : ends
    this.#snap = new Snapping(it, box.layers)
    this.cursor = { kind: 'RESIZE', angle: sizeOnScreen(it, box).angle }
  }

  move(p: PointerInput) {
    const { it, node, press, handle, box } = this
    const to = {
      x: this.#moved.x + p.page.x - press.page.x,
      y: this.#moved.y + p.page.y - press.page.y,
    }
    const snap = this.#snap.shift({ ...to, width: 0, height: 0 }, p.ctrl && !p.primary, { x: [0], y: [0] })
    const middle = { x: (this.#fixed.x + this.#moved.x) / 2, y: (this.#fixed.y + this.#moved.y) / 2 }
    const from = p.alt ? middle : this.#fixed
    const [dx, dy] = [to.x + snap.x - from.x, to.y + snap.y - from.y]
    let angle = Math.atan2(dy, dx)
    let length = Math.hypot(dx, dy)
    if (p.shift) {
      const even = Math.round(angle / STEP) * STEP
      // Projects the pointer onto the rounded direction. Dragged 100 right and 20 down, the angle
      // of about 11° becomes 0 and the length 100, not 102.
      length *= Math.cos(angle - even)
      angle = even
    }
    const [x, y] = [Math.cos(angle), Math.sin(angle)]
    const end = { x: from.x + x * length, y: from.y + y * length }
    const other = p.alt ? { x: from.x - x * length, y: from.y - y * length } : from
    // The matrix starts at the line's left end in its own coordinates. If that end is dragged, the
    // direction is reversed: with the other end at x = 100 and the pointer at x = 20, the line
    // starts at 20 and still points right.
    const [start, way] = handle.x < 0 ? [end, -1] : [other, 1]
    // A negative determinant means that the line is mirrored. Flipping the second axis keeps it
    // so.
    const side = box.matrix.m00 * box.matrix.m11 < box.matrix.m01 * box.matrix.m10 ? -way : way
    const onPage = { m00: x * way, m01: -y * side, m02: start.x, m10: y * way, m11: x * side, m12: start.y }
    const parent = node.parent!
    const own = parent.type === 'CANVAS' ? onPage : multiply(invert(it.doc.pageMatrix(parent)), onPage)
    // With Alt, `length` only reaches from the middle to one end, so the whole line is twice as
    // long.
    const line = withoutStretchAndSkew(own, p.alt ? length * 2 : length)
    const size = { x: Math.max(0.01, line.length), y: 0 }
    // Turning the line without changing its length doesn't count as a resize on either axis.
    const axes = { x: size.x !== box.size.x, y: false }
    this.#write.setVisibleFields(node, { ...hooks.resizeFields(node, size, axes), transform: line.transform })
    it.redraw()
  }

  finish() {}

  draw(pen: ChromePen) {
    this.#snap.drawSnapGuides(pen)
  }
}
