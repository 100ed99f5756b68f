import { IDENTITY, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Layer, Matrix } from '../layer.ts'

/** The painters call each other for every level, and some hundreds of levels end the stack. */
const MOST_LEVELS = 200

interface Waiting {
  layer: Layer
  /** From its parent's space to the one in which the way began. */
  matrix: Matrix
}
const NOTHING: readonly Waiting[] = []

/** The way from a layer down to what lies in it. What lies too deep is painted after the layers around it, unclipped. */
export class Descent {
  readonly #way: Layer[] = []
  #waiting: Waiting[] = []

  /** False when the layer has to wait. */
  enter(layer: Layer): boolean {
    const way = this.#way
    if (way.length < MOST_LEVELS) return way.push(layer) > 0
    const matrix = way.reduce((space, up) => multiply(space, up.laid.transform), IDENTITY)
    this.#waiting.push({ layer, matrix })
    return false
  }

  /** Answers what has waited, once the way is back where it began. */
  leave(): readonly Waiting[] {
    const way = this.#way
    way.pop()
    if (way.length > 0 || this.#waiting.length === 0) return NOTHING
    const waiting = this.#waiting
    this.#waiting = []
    return waiting
  }
}
