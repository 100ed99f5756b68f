import { isShown, whenIdle } from '../../session/idle.ts'

/** How much memory the page gives the engine, chosen by its address. */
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
/** In bytes, by mode. The graphics library's own heap ends at 2 GB. */
const HEAP_LIMITS = [1024, 2048, 2048, 2560, 3072, 4096].map((size) => size * MB)

const HIGH_MEMORY_PERCENT = 85
export const EXIT_RECOVERY_PERCENT = 60
const MEMORY_POLL_MS = 5000
/** A reading can cost a tenth of a second: it waits for an idle moment, but not for ever. */
const MEMORY_POLL_WAIT_MS = 4000

const MODE_KEY = 'memory'
const RECOVERY = 'recovery'

export const heapModeOf = (query: string): HeapMemoryMode =>
  new URLSearchParams(query).get(MODE_KEY) === RECOVERY ? HeapMemoryMode.RECOVERY : HeapMemoryMode.DEFAULT

/** The page's address in recovery mode, or out of it. */
export function recoveryUrl(address: string, inRecovery: boolean): string {
  const url = new URL(address)
  if (inRecovery) url.searchParams.set(MODE_KEY, RECOVERY)
  else url.searchParams.delete(MODE_KEY)
  return url.href
}

export interface MemoryState {
  mode: HeapMemoryMode
  limit: number
  used: number
  percent: number
  warning: 'none' | 'high' | 'out'
  /** There was a warning, and it has passed. */
  recovered: boolean
}

interface MemorySource {
  /** Nothing once the engine is gone. */
  used(): number | undefined
  purge(): void
}

/** Watches an engine's memory: frees caches when it first gets high, and tells how it stands. */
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
    this.poll()
    let cancel: (() => void) | null = null
    const timer = setInterval(() => {
      // what grows behind another tab is read when somebody comes back to it
      if (!isShown()) return
      cancel ??= whenIdle(() => {
        cancel = null
        this.poll()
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

  poll(): void {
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

  /** An allocation failed, whatever the last reading said. */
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
