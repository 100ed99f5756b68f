/** How long to wait for a new page, in ms. After that, the page counts as failed. */
const PAGE_TIMEOUT_MS = 5000

interface QueuedInput {
  run: () => void
  /**
   * Whether the input is meant only for the page that is opening. If that page fails to open, the input is discarded.
   */
  isForPage: boolean
}

/**
 * Runs the handlers of a window's user input in order. While a new page is opening, all further input waits for it,
 * because users who type ahead expect their input to reach the new page.
 */
export class InputQueue {
  #waiting: QueuedInput[] = []
  #coming = 0

  enqueue(run: () => void, isForPage = false) {
    this.#waiting.push({ run, isForPage })
    this.#runWaiting()
  }

  holdInputForPage(pageOpened: Promise<unknown>) {
    this.#coming++
    let isOver = false
    const end = (hasCome: boolean) => {
      if (isOver) return
      isOver = true
      clearTimeout(timer)
      if (!hasCome) this.#waiting = this.#waiting.filter(({ isForPage }) => !isForPage)
      this.#coming--
      this.#runWaiting()
    }
    const timer = setTimeout(end, PAGE_TIMEOUT_MS, false)
    pageOpened.then(
      () => end(true),
      () => end(false),
    )
  }

  #runWaiting() {
    while (this.#coming === 0 && this.#waiting.length > 0) this.#waiting.shift()!.run()
  }
}
