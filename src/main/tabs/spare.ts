/** A ready editor page without a file, which the next opened file takes over. */
import type { TabAttach } from '../../shared/bridge.ts'
import type { View } from '../platform/types.ts'

/** From the first painted content, and from each adoption or crash, to the next spare. */
export const SPARE_DELAY_MS = 3000
export const MAX_SPARE_CRASHES = 3

export interface SpareHost {
  create(): View
  /** Gives the view its tab and file before it tells the page. */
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

  /** The front content has painted. */
  ready() {
    if (!this.enabled || this.#destroyed || this.#timer || this.#spare) return
    this.#timer = setTimeout(() => this.#make(), SPARE_DELAY_MS)
  }

  #make() {
    this.#timer = undefined
    if (this.#destroyed || this.#spare) return
    const view = this.#host.create()
    this.#spare = { view, since: Date.now(), unwatch: view.on('gone', () => this.#died(view)) }
  }

  #died(view: View) {
    if (this.#spare?.view !== view) return
    this.#spare = null
    view.destroy()
    this.#crashes++
    if (this.#crashes < MAX_SPARE_CRASHES) return this.ready()
    console.warn(`[spare] the spare editor's renderer died ${this.#crashes} times in a row — not made again`)
  }

  adopt(attach: TabAttach): View | null {
    const spare = this.#spare
    if (!spare) return null
    this.#spare = null
    spare.unwatch()
    this.#crashes = 0
    this.#host.attach(spare.view, attach)
    this.ready()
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
