import { useEffect, useSyncExternalStore } from 'react'
import { Emitter } from '../../../shared/store/index.ts'
import { errorMessageOf } from '../../load-and-run.ts'

export interface SharedListState<T> {
  list: T[]
  /** True until the list was read for the first time. */
  loading: boolean
  error: string | null
}

/**
 * A list shared by several pages. It is read when a page first needs it, and again whenever its source
 * reports a change.
 */
export class SharedList<T> {
  #value: SharedListState<T> = { list: [], loading: true, error: null }
  #requestCount = 0
  readonly #changed = new Emitter<void>()

  constructor(
    private readonly read: () => Promise<T[]>,
    private readonly follow: (changed: () => void) => void = () => {},
  ) {}

  get = (): SharedListState<T> => this.#value
  subscribe = (listener: () => void): (() => void) => this.#changed.on(listener)

  set(patch: Partial<SharedListState<T>>): void {
    this.#value = { ...this.#value, ...patch }
    this.#changed.emit()
  }

  /** Reads the list again. If that fails, the previous list stays. */
  async refresh(): Promise<void> {
    if (this.#requestCount === 0) this.follow(() => void this.refresh())
    const mine = ++this.#requestCount
    const patch = await this.read().then(
      (list) => ({ list, loading: false, error: null }),
      (error) => ({ loading: false, error: errorMessageOf(error) }),
    )
    // ignore the response if a newer request has been sent since
    if (mine === this.#requestCount) this.set(patch)
  }

  loadIfNeeded(): void {
    if (this.#requestCount === 0) void this.refresh()
  }
}

export function useSharedList<T>(box: SharedList<T>): SharedListState<T> {
  useEffect(() => box.loadIfNeeded(), [box])
  return useSyncExternalStore(box.subscribe, box.get)
}
