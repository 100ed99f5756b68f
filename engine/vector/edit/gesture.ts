import type { PointerInput } from '../../core-interfaces.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'

/** A drag of the pointer, from the press of the button until its release or a cancellation. */
export interface Drag {
  move(e: PointerInput): void
  release(e: PointerInput): void
  cancel(): void
}

/**
 * An undo step that collects the changes of several input events, such as those of a drag. Other code may end the step
 * early. `commit` and `cancel` then change nothing, and `write` throws.
 */
export class GestureUndoStep {
  private constructor(
    private readonly it: EngineInstance,
    private readonly own: Write,
  ) {}

  /**
   * Opens an undo step. Returns null if another step is open or the file is read-only. Passing `onUndo` makes the step
   * a preview: pointer input and a loss of focus don't end it, and undo calls `onUndo`, which discards the preview.
   */
  static begin(engine: EngineInstance, label: string, onUndo?: () => void): GestureUndoStep | null {
    // Don't check `engine.busy` here: it is also true while the edit mode that calls this function is dragging.
    if (engine.steps.open !== null || engine.readOnly) return null
    const step = new GestureUndoStep(engine, engine.steps.begin('gesture', label))
    if (onUndo) engine.steps.preview = onUndo
    return step
  }

  get isOpen(): boolean {
    return this.it.steps.write === this.own
  }

  get write(): Write {
    if (!this.isOpen) throw new Error('this step is over')
    return this.own
  }

  commit(): void {
    if (this.isOpen) this.it.steps.commit()
    this.it.redraw()
  }

  cancel(): void {
    if (this.isOpen) this.it.steps.cancel()
    this.it.redraw()
  }
}

/** Returns the point nearest to `to` whose direction from `from` is a multiple of 45°. */
export function snapTo45Degrees(from: Vector, to: Vector): Vector {
  const angle = Math.round(Math.atan2(to.y - from.y, to.x - from.x) / (Math.PI / 4)) * (Math.PI / 4)
  const length = (to.x - from.x) * Math.cos(angle) + (to.y - from.y) * Math.sin(angle)
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length }
}

/** Largest distance in CSS pixels between two points that `pointsBetween` returns. */
const STRIDE = 3

/**
 * Returns page points along the line between two pointer events, including the last. Without these points, a fast drag
 * would skip the areas between two reported positions.
 */
export function pointsBetween(from: PointerInput, to: PointerInput): Vector[] {
  const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / STRIDE))
  const [a, b] = [from.page, to.page]
  return Array.from({ length: steps }, (_, i) => ({
    x: a.x + ((b.x - a.x) * (i + 1)) / steps,
    y: a.y + ((b.y - a.y) * (i + 1)) / steps,
  }))
}
