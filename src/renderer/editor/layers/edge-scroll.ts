/**
 * Returns how far a list scrolls in one frame, in px. The closer the pointer is to the edge, the faster the list
 * scrolls, up to half a row per frame.
 */
const scrollStepPx = (depth: number, rowHeight: number): number =>
  Math.ceil((Math.min(depth, rowHeight) / rowHeight) * (rowHeight / 2))

/** Scrolls a list while the user drags near its top or bottom edge. */
export class EdgeScroll {
  #frame = 0
  #y = 0
  /**
   * The list's position on the page. It is measured only once, because the list doesn't move during a drag, and
   * measuring makes the browser calculate the page's layout.
   */
  readonly #box: DOMRect

  constructor(
    private readonly view: HTMLElement,
    private readonly pitch: number,
    /** Called after each scroll step, with the vertical position of the pointer. */
    private readonly scrolled: (y: number) => void,
  ) {
    this.#box = view.getBoundingClientRect()
  }

  follow(y: number): void {
    this.#y = y
    if (!this.#frame && this.#step() !== 0) this.#frame = requestAnimationFrame(this.#scroll)
  }

  stop(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = 0
  }

  #step(): number {
    const { top, bottom } = this.#box
    const zone = this.pitch / 2
    const [above, below] = [top + zone - this.#y, this.#y - (bottom - zone)]
    if (above > 0) return -scrollStepPx(above, this.pitch)
    return below > 0 ? scrollStepPx(below, this.pitch) : 0
  }

  readonly #scroll = () => {
    this.#frame = 0
    const step = this.#step()
    if (step === 0) return
    const before = this.view.scrollTop
    this.view.scrollTop += step
    if (this.view.scrollTop === before) return
    this.scrolled(this.#y)
    this.#frame = requestAnimationFrame(this.#scroll)
  }
}

/** Creates an `EdgeScroll` for the scrollable element that contains a dragged row. Returns null if there is none. */
export function createEdgeScroll(
  draggedRow: Element,
  rowHeight: number,
  onScroll: (y: number) => void,
): EdgeScroll | null {
  for (let at = draggedRow.parentElement; at; at = at.parentElement)
    if (at.scrollHeight > at.clientHeight && /auto|scroll/.test(getComputedStyle(at).overflowY))
      return new EdgeScroll(at, rowHeight, onScroll)
  return null
}
