/** How often to check whether a lost WebGL context has been restored, in ms. */
const RESTORE_POLL_MS = 3000
/**
 * How many times to request that the browser restores a lost context. If the context is still lost then, restoring it
 * has failed.
 */
const RESTORE_ATTEMPTS = 3
/**
 * How many times in a row a context may be restored on request. If it is lost again after that, restoring it has
 * failed.
 */
const FORCED_RESTORE_LIMIT = 3
/** After a context has worked for this long, earlier restores no longer count. In ms. */
const FORCED_RESTORE_RESET_MS = 30_000
export const CONTEXT_NOT_RESTORED = 'WebGL context was lost and could not be restored'
export const CONTEXT_REPEATEDLY_LOST = 'WebGL context was repeatedly lost after forced restoration'

export interface ContextHandle {
  isLost(): boolean
  restore(): void
}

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

/**
 * Returns the WebGL context with which the engine draws on a canvas. Call this only after the engine has created it,
 * because `getContext` would create one on a new canvas.
 */
export function webglContextOf(canvas: HTMLCanvasElement): ContextHandle | null {
  const gl = canvas.getContext('webgl2')
  const lose = gl?.getExtension('WEBGL_lose_context')
  return gl && lose ? { isLost: () => gl.isContextLost(), restore: () => lose.restoreContext() } : null
}

/** Restores a lost WebGL context, and reports an error if that fails. */
export class ContextRestorer {
  #timer = 0
  /** How often a restore has been requested since the context was lost. */
  #attempts = 0
  #forcedInARow = 0
  #lastRestore = Number.NEGATIVE_INFINITY
  #failed = false

  constructor(
    readonly handle: ContextHandle,
    readonly onFatal: (message: string) => void,
    readonly clock: Clock = browserClock,
  ) {}

  onContextLost() {
    if (this.#failed) return
    if (this.clock.now() - this.#lastRestore >= FORCED_RESTORE_RESET_MS) this.#forcedInARow = 0
    if (this.#forcedInARow >= FORCED_RESTORE_LIMIT) return this.#reportFailure(CONTEXT_REPEATEDLY_LOST)
    this.#attempts = 0
    this.#scheduleCheck()
  }

  onContextRestored() {
    this.dispose()
    if (this.#attempts > 0) this.#forcedInARow++
    this.#attempts = 0
    this.#lastRestore = this.clock.now()
  }

  dispose() {
    if (this.#timer) this.clock.clearTimeout(this.#timer)
    this.#timer = 0
  }

  #scheduleCheck() {
    this.dispose()
    this.#timer = this.clock.setTimeout(() => {
      this.#timer = 0
      if (!this.handle.isLost()) return
      if (this.#attempts >= RESTORE_ATTEMPTS) return this.#reportFailure(CONTEXT_NOT_RESTORED)
      this.#attempts++
      console.warn(`[engine] Context still lost, requesting restore (attempt ${this.#attempts})`)
      this.handle.restore()
      this.#scheduleCheck()
    }, RESTORE_POLL_MS)
  }

  #reportFailure(message: string) {
    this.#failed = true
    console.error(`[engine] ${message}`)
    this.onFatal(message)
  }
}
