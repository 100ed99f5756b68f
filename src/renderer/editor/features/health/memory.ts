import { isPageVisible, whenIdle } from '../../session/scheduling.ts'

/** Modes that determine how much memory the engine may use. The page's URL selects one. */
export const HeapMemoryMode = {
  LEGACY: 0,
  DEFAULT: 1,
  MERGE_MODAL: 2,
  LOAD_ALL_PAGES: 3,
  RECOVERY: 4,
  MAXIMUM: 5,
} as const
export type HeapMemoryMode = (typeof HeapMemoryMode)[keyof typeof HeapMemoryMode]

const MB = 1 << 20
/** The memory limit of each mode, in bytes. The graphics library has a separate limit of 2 GB. */
const HEAP_LIMITS = [1024, 2048, 2048, 2560, 3072, 4096].map((size) => size * MB)

const HIGH_MEMORY_PERCENT = 85
export const EXIT_RECOVERY_PERCENT = 60
const MEMORY_POLL_MS = 5000
/**
 * How long to wait for the page to become idle before reading the memory usage, in ms. Reading it can take a tenth of a
 * second.
 */
const MEMORY_POLL_WAIT_MS = 4000

const MODE_KEY = 'memory'
const RECOVERY = 'recovery'

export const heapModeOf = (query: string): HeapMemoryMode =>
  new URLSearchParams(query).get(MODE_KEY) === RECOVERY ? HeapMemoryMode.RECOVERY : HeapMemoryMode.DEFAULT

/** Returns the page's URL with the recovery mode switched on or off. */
export function urlWithRecoveryMode(href: string, isEnabled: boolean): string {
  const url = new URL(href)
  if (isEnabled) url.searchParams.set(MODE_KEY, RECOVERY)
  else url.searchParams.delete(MODE_KEY)
  return url.href
}

export interface MemoryState {
  mode: HeapMemoryMode
  limit: number
  used: number
  percent: number
  warning: 'none' | 'high' | 'out'
  /** Whether memory usage was high before and has become normal again. */
  recovered: boolean
}

interface MemorySource {
  /** Returns the used memory in bytes, or undefined if the engine no longer exists. */
  used(): number | undefined
  purge(): void
}

/** Monitors the engine's memory usage. Frees caches when it becomes high, and notifies listeners. */
export class MemoryMonitor {
  #state: MemoryState
  #high = false
  #out = false
  #warned = false
  readonly #listeners = new Set<(state: MemoryState) => void>()

  constructor(
    private readonly source: MemorySource,
    mode: HeapMemoryMode = HeapMemoryMode.DEFAULT,
  ) {
    const limit = HEAP_LIMITS[mode] as number
    this.#state = { mode, limit, used: 0, percent: 0, warning: 'none', recovered: false }
  }

  start(): () => void {
    this.checkMemoryUsage()
    let cancel: (() => void) | null = null
    const timer = setInterval(() => {
      // In a background tab, wait until the user returns.
      if (!isPageVisible()) return
      cancel ??= whenIdle(() => {
        cancel = null
        this.checkMemoryUsage()
      }, MEMORY_POLL_WAIT_MS)
    }, MEMORY_POLL_MS)
    return () => {
      clearInterval(timer)
      cancel?.()
    }
  }

  subscribe(listener: (state: MemoryState) => void): () => void {
    this.#listeners.add(listener)
    listener(this.#state)
    return () => void this.#listeners.delete(listener)
  }

  checkMemoryUsage(): void {
    const used = this.source.used()
    if (used === undefined) return
    const percent = (used * 100) / this.#state.limit
    const high = percent >= HIGH_MEMORY_PERCENT
    if (high && !this.#high) this.source.purge()
    this.#high = high
    this.#warned ||= high
    this.#out ||= percent >= 100
    this.#update(used)
  }

  /** Called when the engine couldn't get more memory. Listeners are warned even if the last reading was low. */
  outOfMemory(): void {
    this.#out = true
    this.#update(this.#state.used)
  }

  #update(used: number) {
    const before = this.#state
    const warning = this.#out ? 'out' : this.#high ? 'high' : 'none'
    const recovered = warning === 'none' && this.#warned
    if (used === before.used && warning === before.warning && recovered === before.recovered) return
    this.#state = { ...before, used, percent: (used * 100) / before.limit, warning, recovered }
    for (const listener of [...this.#listeners]) listener(this.#state)
  }
}
