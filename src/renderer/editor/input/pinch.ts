/** How much each unit of a pinch changes the logarithm of the zoom: 50 units double or halve the zoom. */
export const PINCH_RATE = Math.LN2 / 50

export interface PinchStep {
  /** The centre between the two fingers, in px. */
  cx: number
  cy: number
  /** The distance between the fingers, divided by their previous distance. */
  ratio: number
  panX: number
  panY: number
}

/** Returns the wheel delta that changes the zoom by this ratio. */
export function pinchDelta(ratio: number): number {
  return Number.isFinite(ratio) && ratio > 0 ? -Math.log(ratio) / PINCH_RATE : 0
}

/**
 * Recognises a pinch with two fingers, which zooms and pans. It lasts until all fingers are lifted; a single remaining
 * finger has no effect.
 */
export class TouchPinch {
  readonly touches = new Map<number, { x: number; y: number }>()
  pinching = false
  #middle = { x: 0, y: 0 }
  #distance = 0

  /** Adds a touch. Returns true if a pinch begins with it. */
  down(id: number, x: number, y: number): boolean {
    this.touches.set(id, { x, y })
    if (this.pinching || this.touches.size < 2) return false
    this.pinching = true
    this.#measure()
    return true
  }

  move(id: number, x: number, y: number): PinchStep | null {
    const touch = this.touches.get(id)
    if (!touch) return null
    touch.x = x
    touch.y = y
    if (!this.pinching || this.touches.size < 2) return null
    const middle = this.#middle
    const distance = this.#distance
    this.#measure()
    return {
      cx: this.#middle.x,
      cy: this.#middle.y,
      ratio: distance > 0 && this.#distance > 0 ? this.#distance / distance : 1,
      panX: this.#middle.x - middle.x,
      panY: this.#middle.y - middle.y,
    }
  }

  /** Removes a touch. Returns whether it was part of a pinch. */
  up(id: number): boolean {
    const pinched = this.pinching
    this.touches.delete(id)
    if (!this.touches.size) this.pinching = false
    else if (this.pinching && this.touches.size >= 2) this.#measure()
    return pinched
  }

  /** Removes all touches and returns their ids. */
  letGo(): number[] {
    const ids = [...this.touches.keys()]
    this.touches.clear()
    this.pinching = false
    return ids
  }

  #measure() {
    const [a, b] = this.touches.values()
    if (!a || !b) return
    this.#middle = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
    this.#distance = Math.hypot(a.x - b.x, a.y - b.y)
  }
}
