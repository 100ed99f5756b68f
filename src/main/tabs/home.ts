import type { View } from '../platform/types.ts'

/** A window's Home page: always there, and told only what it can hear. */
export class HomePage {
  #view: View
  #listening = false
  #waiting: [channel: string, value: unknown][] = []

  constructor(view: View) {
    this.#view = view
    view.on('ready', () => {
      this.#listening = true
      for (const [channel, value] of this.#waiting.splice(0)) view.push(channel, value)
    })
    view.on('navigated', () => {
      this.#listening = false
    })
  }

  /** At once, or as soon as the page listens. */
  tell(channel: string, value: unknown) {
    if (this.#listening) this.#view.push(channel, value)
    else this.#waiting.push([channel, value])
  }
}
