import type { InputMode, KeyInput, PointerInput } from '../core-interfaces.ts'
import type { EngineInstance } from '../instance.ts'

/**
 * A drag of a handle on the canvas. Escape, a window that loses focus, or another input mode cancels the drag and
 * reverts what it has written.
 */
export abstract class HandleDrag implements InputMode {
  protected moved = false
  protected over = false

  constructor(protected readonly it: EngineInstance) {}

  abstract get busy(): boolean
  abstract handlePointer(event: PointerInput): boolean

  protected cancel() {
    if (this.over) return
    const { busy } = this
    this.over = true
    if (busy && this.it.steps.isDragWriting) this.it.steps.cancel()
    this.it.setMode(null)
  }

  handleKey({ key, phase }: KeyInput): boolean {
    if (key !== 'Escape' || phase !== 'down') return false
    this.cancel()
    return true
  }

  blur() {
    this.cancel()
  }

  end() {
    this.cancel()
  }
}
