/** So many units of a pinch double or halve the zoom. */
export const PINCH_RATE = Math.LN2 / 50

export interface PinchStep {
  cx: number
  cy: number
  /** New distance of the fingers by the old one. */
  ratio: number
  panX: number
  panY: number
}

/** The wheel delta that zooms by a ratio. */
export function pinchDelta(ratio: number): number {
  return Number.isFinite(ratio) && ratio > 0 ? -Math.log(ratio) / PINCH_RATE : 0
}

/** Two fingers zoom and pan. It lasts until every touch has lifted; a finger left alone moves nothing. */
export class TouchPinch {
  readonly touches = new Map<number, { x: number; y: number }>()
  pinching = false
  #middle = { x: 0, y: 0 }
  #distance = 0

  /** True when this touch begins a pinch. */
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

  /** Whether the touch belonged to a pinch. */
  up(id: number): boolean {
    const pinched = this.pinching
    this.touches.delete(id)
    if (!this.touches.size) this.pinching = false
    else if (this.pinching && this.touches.size >= 2) this.#measure()
    return pinched
  }

  /** Forgets the touches, and says which there were. */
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
