import { IDENTITY_MATRIX, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Layer, Matrix } from '../layer.ts'

/** Maximum nesting depth that is painted recursively. A few hundred levels more would overflow the call stack. */
const MOST_LEVELS = 200

interface PostponedLayer {
  layer: Layer
  /** Matrix from the coordinates of the layer's parent to those of the outermost layer's parent. */
  matrix: Matrix
}
const NOTHING: readonly PostponedLayer[] = []

/**
 * Tracks how deeply the layer that is being painted is nested. Layers that are nested deeper than `MOST_LEVELS` are
 * postponed: they are painted after their ancestors, without their clipping.
 */
export class NestingDepth {
  readonly #way: Layer[] = []
  #waiting: PostponedLayer[] = []

  /** Enters a layer before it is painted. Returns false if it is nested too deeply and has been postponed. */
  enterOrPostpone(layer: Layer): boolean {
    const way = this.#way
    if (way.length < MOST_LEVELS) return way.push(layer) > 0
    const matrix = way.reduce((space, up) => multiply(space, up.laid.transform), IDENTITY_MATRIX)
    this.#waiting.push({ layer, matrix })
    return false
  }

  /** Leaves a painted layer. After the outermost one, returns the layers that were postponed. */
  leaveLayer(): readonly PostponedLayer[] {
    const way = this.#way
    way.pop()
    if (way.length > 0 || this.#waiting.length === 0) return NOTHING
    const waiting = this.#waiting
    this.#waiting = []
    return waiting
  }
}
