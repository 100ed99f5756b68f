import { useEffect, useSyncExternalStore } from 'react'
import { Emitter } from '../../../shared/store/index.ts'
import { messageOf } from '../../reads.ts'

export interface BoxValue<T> {
  list: T[]
  /** Until it was read for the first time. */
  loading: boolean
  error: string | null
}

/** A list that several pages show, read once somebody wants it. */
export class Box<T> {
  #value: BoxValue<T> = { list: [], loading: true, error: null }
  #asked = false
  readonly #changed = new Emitter<void>()

  constructor(private readonly read: () => Promise<T[]>) {}

  get = (): BoxValue<T> => this.#value
  subscribe = (listener: () => void): (() => void) => this.#changed.on(listener)

  set(patch: Partial<BoxValue<T>>): void {
    this.#value = { ...this.#value, ...patch }
    this.#changed.emit()
  }

  /** A failure leaves what was read before. */
  async refresh(): Promise<void> {
    this.#asked = true
    try {
      this.set({ list: await this.read(), loading: false, error: null })
    } catch (error) {
      this.set({ loading: false, error: messageOf(error) })
    }
  }

  ensure(): void {
    if (!this.#asked) void this.refresh()
  }
}

export function useBox<T>(box: Box<T>): BoxValue<T> {
  useEffect(() => box.ensure(), [box])
  return useSyncExternalStore(box.subscribe, box.get)
}
