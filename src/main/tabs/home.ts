import type { View } from '../platform/types.ts'

const MINUTE_MS = 60_000

/** A window's Home page: always there, and told only what it can hear. */
export class HomePage {
  #view: View
  #listening = false
  #waiting: [channel: string, value: unknown][] = []
  #crashes: number[] = []

  constructor(view: View) {
    this.#view = view
    view.on('ready', () => {
      this.#listening = true
      for (const [channel, value] of this.#waiting.splice(0)) view.push(channel, value)
    })
    view.on('navigated', () => {
      this.#listening = false
    })
    view.on('gone', () => this.#reload())
  }

  /** At once, or as soon as the page listens. */
  tell(channel: string, value: unknown) {
    if (this.#listening) this.#view.push(channel, value)
    else this.#waiting.push([channel, value])
  }

  /** A page that dies as soon as it loads comes back ever more slowly. */
  #reload() {
    const now = Date.now()
    this.#crashes = [...this.#crashes.filter((at) => now - at < MINUTE_MS), now]
    const wait = this.#crashes.length > 1 ? 2 ** this.#crashes.length * 100 : 0
    setTimeout(() => this.#view.destroyed || this.#view.reload(), wait)
  }
}
