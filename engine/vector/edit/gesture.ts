import type { EngineInstance } from '../../instance.ts'
import type { PointerInput } from '../../kernel.ts'
import type { Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'

/** What a press began; it lives until the pointer is let go. */
export interface Drag {
  move(e: PointerInput): void
  release(e: PointerInput): void
  cancel(): void
}

/** One undo step over several events. Others may end it: then there is nothing left to write, keep or take back. */
export class OpenStep {
  private constructor(
    private readonly it: EngineInstance,
    private readonly own: Write,
  ) {}

  /**
   * Null while somebody else's step is open: the canvas then only selects. `undone` makes it the step of a preview, which
   * pointer and focus leave alone: it hears of an undo, which means "not this one", and closes.
   */
  static begin(it: EngineInstance, label: string, undone?: () => void): OpenStep | null {
    // The engine also calls itself busy while the mode that asks here is dragging.
    if (it.steps.open !== null || it.readOnly) return null
    const step = new OpenStep(it, it.steps.begin('gesture', label))
    if (undone) it.steps.preview = undone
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

/** A line held to steps of 45°. */
export function held45(from: Vector, to: Vector): Vector {
  const angle = Math.round(Math.atan2(to.y - from.y, to.x - from.x) / (Math.PI / 4)) * (Math.PI / 4)
  const length = (to.x - from.x) * Math.cos(angle) + (to.y - from.y) * Math.sin(angle)
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length }
}

/** CSS pixels between two places that are looked at on the pointer's way. */
const STRIDE = 3

/** Page points from one event to the next, the last included: a quick hand reports few places. */
export function wayBetween(from: PointerInput, to: PointerInput): Vector[] {
  const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / STRIDE))
  const [a, b] = [from.page, to.page]
  return Array.from({ length: steps }, (_, i) => ({
    x: a.x + ((b.x - a.x) * (i + 1)) / steps,
    y: a.y + ((b.y - a.y) * (i + 1)) / steps,
  }))
}
