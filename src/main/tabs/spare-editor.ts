/** Keeps one editor page loaded in advance, without a file. The next opened file uses it and appears sooner. */
import type { TabAttach } from '../../shared/bridge.ts'
import type { View } from '../platform/types.ts'

/**
 * Delay before a spare editor is loaded. It begins once Home has been painted, and again each time a spare editor has
 * been used or has crashed.
 */
export const SPARE_DELAY_MS = 3000
export const MAX_SPARE_CRASHES = 3

export interface SpareHost {
  create(): View
  /** Assigns a tab and a file to the view, then notifies its page. */
  attach(view: View, attach: TabAttach): void
}

export class SpareEditor {
  readonly enabled: boolean
  #host: SpareHost
  #spare: { view: View; since: number; unwatch: () => void } | null = null
  #timer: NodeJS.Timeout | undefined
  #crashes = 0
  #destroyed = false

  constructor(host: SpareHost, enabled: boolean) {
    this.#host = host
    this.enabled = enabled
  }

  /** Schedules loading a spare editor, unless there is one already. */
  scheduleLoading() {
    if (!this.enabled || this.#destroyed || this.#timer || this.#spare) return
    this.#timer = setTimeout(() => this.#make(), SPARE_DELAY_MS)
  }

  #make() {
    this.#timer = undefined
    if (this.#destroyed || this.#spare) return
    const view = this.#host.create()
    this.#spare = { view, since: Date.now(), unwatch: view.on('gone', () => this.#handleCrash(view)) }
  }

  #handleCrash(view: View) {
    if (this.#spare?.view !== view) return
    this.#spare = null
    view.destroy()
    this.#crashes++
    if (this.#crashes < MAX_SPARE_CRASHES) return this.scheduleLoading()
    console.warn(`[spare] the spare editor's renderer died ${this.#crashes} times in a row — not made again`)
  }

  assignToTab(target: TabAttach): View | null {
    const spare = this.#spare
    if (!spare) return null
    this.#spare = null
    spare.unwatch()
    this.#crashes = 0
    this.#host.attach(spare.view, target)
    this.scheduleLoading()
    return spare.view
  }

  view(): View | null {
    return this.#spare?.view ?? null
  }

  since(): number | null {
    return this.#spare?.since ?? null
  }

  destroy() {
    this.#destroyed = true
    clearTimeout(this.#timer)
    this.#spare?.view.destroy()
    this.#spare = null
  }
}
