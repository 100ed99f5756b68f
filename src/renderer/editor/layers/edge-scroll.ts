/** A row a frame at most, and slower near the edge's inner end. */
const dragScrollStep = (depth: number, pitch: number): number =>
  Math.ceil((Math.min(depth, pitch) / pitch) * (pitch / 2))

/** Scrolls a list while a drag rests near its top or bottom, and tells when it did. */
export class EdgeScroll {
  #frame = 0
  #y = 0
  /** Read once: a list stays where it is during a drag, and every look would lay the page out. */
  readonly #box: DOMRect

  constructor(
    private readonly view: HTMLElement,
    private readonly pitch: number,
    /** Hears where the drag rests. */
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
    if (above > 0) return -dragScrollStep(above, this.pitch)
    return below > 0 ? dragScrollStep(below, this.pitch) : 0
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

/** For rows dragged in whatever scrolls around them; null where nothing does. */
export function edgeScrollAround(
  row: Element,
  pitch: number,
  scrolled: (y: number) => void,
): EdgeScroll | null {
  for (let at = row.parentElement; at; at = at.parentElement)
    if (at.scrollHeight > at.clientHeight && /auto|scroll/.test(getComputedStyle(at).overflowY))
      return new EdgeScroll(at, pitch, scrolled)
  return null
}
