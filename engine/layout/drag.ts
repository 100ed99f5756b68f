import type { EngineInstance } from '../instance.ts'
import type { InputMode, KeyInput, PointerInput } from '../kernel.ts'

/** One drag of a handle. Escape, a lost window or another mode takes back what it wrote. */
export abstract class HandleDrag implements InputMode {
  protected moved = false
  protected over = false

  constructor(protected readonly it: EngineInstance) {}

  abstract get busy(): boolean
  abstract pointer(event: PointerInput): boolean

  protected cancel() {
    if (this.over) return
    const { busy } = this
    this.over = true
    if (busy && this.it.steps.inHand) this.it.steps.cancel()
    this.it.setMode(null)
  }

  key({ key, phase }: KeyInput): boolean {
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
