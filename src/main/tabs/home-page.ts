import type { View } from '../platform/types.ts'

/** Sends messages to a window's Home page. Messages are queued until the page is listening. */
export class HomePage {
  #view: View
  #listening = false
  #queue: [channel: string, value: unknown][] = []

  constructor(view: View) {
    this.#view = view
    view.on('ready', () => {
      this.#listening = true
      for (const [channel, value] of this.#queue.splice(0)) view.push(channel, value)
    })
    view.on('navigated', () => {
      this.#listening = false
    })
  }

  /** Sends a message immediately, or as soon as the page is listening. */
  tell(channel: string, value: unknown) {
    if (this.#listening) this.#view.push(channel, value)
    else this.#queue.push([channel, value])
  }
}
