/** Wait before each look at a lost context. */
const RESTORE_POLL_MS = 3000
/**
 * Requests go out 3, 6 and 9 seconds after the loss. The look at 12 seconds gives up.
 */
const RESTORE_ATTEMPTS = 3
const FORCED_RESTORE_LIMIT = 3
const FORCED_RESTORE_RESET_MS = 30_000
export const CONTEXT_NOT_RESTORED = 'WebGL context was lost and could not be restored'
export const CONTEXT_REPEATEDLY_LOST = 'WebGL context was repeatedly lost after forced restoration'

export interface ContextHandle {
  isLost(): boolean
  restore(): void
}

/**
 * Ids must not be 0, which `#timer` uses for no timer.
 */
export interface Clock {
  now(): number
  setTimeout(fn: () => void, ms: number): number
  clearTimeout(id: number): void
}

const browserClock: Clock = {
  now: () => performance.now(),
  setTimeout: (fn, ms) => window.setTimeout(fn, ms),
  clearTimeout: (id) => window.clearTimeout(id),
}

/** The canvas's WebGL2 context, once the engine has made it: asking a fresh canvas would make one. */
export function restorableContext(canvas: HTMLCanvasElement): ContextHandle | null {
  const gl = canvas.getContext('webgl2')
  const lose = gl?.getExtension('WEBGL_lose_context')
  return gl && lose ? { isLost: () => gl.isContextLost(), restore: () => lose.restoreContext() } : null
}

/** Sees to it that a lost context comes back, and says so when it doesn't. */
export class ContextRestorer {
  #timer = 0
  /** Restores asked for during this loss. */
  #attempts = 0
  /**
   * Counts only restorations that came after a request. Contexts that return without one leave it
   * as it is.
   */
  #forcedInARow = 0
  #lastRestore = Number.NEGATIVE_INFINITY
  /**
   * Never reset: after a failure, `lost` does nothing.
   */
  #failed = false

  constructor(
    readonly handle: ContextHandle,
    readonly onFatal: (message: string) => void,
    readonly clock: Clock = browserClock,
  ) {}

  lost() {
    if (this.#failed) return
    // A context that held for 30 seconds clears earlier forced restorations. The first loss passes
    // too, as `#lastRestore` starts at minus infinity.
    if (this.clock.now() - this.#lastRestore >= FORCED_RESTORE_RESET_MS) this.#forcedInARow = 0
    if (this.#forcedInARow >= FORCED_RESTORE_LIMIT) return this.#fail(CONTEXT_REPEATEDLY_LOST)
    this.#attempts = 0
    this.#poll()
  }

  restored() {
    this.dispose()
    // Must come before `#attempts` is cleared, which tells whether this restoration was forced.
    if (this.#attempts > 0) this.#forcedInARow++
    this.#attempts = 0
    this.#lastRestore = this.clock.now()
  }

  dispose() {
    if (this.#timer) this.clock.clearTimeout(this.#timer)
    this.#timer = 0
  }

  #poll() {
    this.dispose()
    this.#timer = this.clock.setTimeout(() => {
      this.#timer = 0
      // The context is back already, so polling ends here. The counts change only in `restored`.
      if (!this.handle.isLost()) return
      if (this.#attempts >= RESTORE_ATTEMPTS) return this.#fail(CONTEXT_NOT_RESTORED)
      this.#attempts++
      console.warn(`[engine] Context still lost, requesting restore (attempt ${this.#attempts})`)
      this.handle.restore()
      this.#poll()
    }, RESTORE_POLL_MS)
  }

  #fail(message: string) {
    // Set before `onFatal`, so that a call of `lost` from there has no effect.
    this.#failed = true
    console.error(`[engine] ${message}`)
    this.onFatal(message)
  }
}
