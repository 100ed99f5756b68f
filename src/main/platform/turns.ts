/** A page that takes longer may never come. */
const MOST_MS = 5000

interface Turn {
  run: () => void
  /** It is meant for the page that comes, and for no other. */
  isForPage: boolean
}

/**
 * What hands do in a window, one after another. While a new page is on its way to the front the rest waits for it: whoever
 * is quicker than their computer means that page.
 */
export class Turns {
  #waiting: Turn[] = []
  #coming = 0

  do(run: () => void, isForPage = false) {
    this.#waiting.push({ run, isForPage })
    this.#go()
  }

  waitFor(page: Promise<unknown>) {
    this.#coming++
    let isOver = false
    const end = (hasCome: boolean) => {
      if (isOver) return
      isOver = true
      clearTimeout(timer)
      if (!hasCome) this.#waiting = this.#waiting.filter(({ isForPage }) => !isForPage)
      this.#coming--
      this.#go()
    }
    const timer = setTimeout(end, MOST_MS, false)
    page.then(
      () => end(true),
      () => end(false),
    )
  }

  #go() {
    while (this.#coming === 0 && this.#waiting.length > 0) this.#waiting.shift()!.run()
  }
}
