/** The change in the logarithm of the zoom for each unit of a pinch. After 50 units, the zoom has doubled or halved. */
export const ZOOM_PER_PINCH_UNIT = Math.LN2 / 50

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
export function pinchToWheelDelta(ratio: number): number {
  return Number.isFinite(ratio) && ratio > 0 ? -Math.log(ratio) / ZOOM_PER_PINCH_UNIT : 0
}

/**
 * Recognises a pinch with two fingers, which zooms and pans. The pinch ends when all fingers are lifted. Until then, a
 * single remaining finger has no effect.
 */
export class TouchPinch {
  readonly touches = new Map<number, { x: number; y: number }>()
  isPinching = false
  #middle = { x: 0, y: 0 }
  #distance = 0

  /** Adds a touch. Returns true if a pinch begins with it. */
  addTouch(id: number, x: number, y: number): boolean {
    this.touches.set(id, { x, y })
    if (this.isPinching || this.touches.size < 2) return false
    this.isPinching = true
    this.#measure()
    return true
  }

  moveTouch(id: number, x: number, y: number): PinchStep | null {
    const touch = this.touches.get(id)
    if (!touch) return null
    touch.x = x
    touch.y = y
    if (!this.isPinching || this.touches.size < 2) return null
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
  removeTouch(id: number): boolean {
    const pinched = this.isPinching
    this.touches.delete(id)
    if (!this.touches.size) this.isPinching = false
    else if (this.isPinching && this.touches.size >= 2) this.#measure()
    return pinched
  }

  /** Removes all touches and returns their ids. */
  removeAllTouches(): number[] {
    const ids = [...this.touches.keys()]
    this.touches.clear()
    this.isPinching = false
    return ids
  }

  #measure() {
    const [a, b] = this.touches.values()
    if (!a || !b) return
    this.#middle = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
    this.#distance = Math.hypot(a.x - b.x, a.y - b.y)
  }
}
