import { runCommand } from '../../commands/run.ts'
import type { Gesture, PointerInput } from '../../core-interfaces.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box } from '../../layer.ts'

/** The line of a pinned measurement. `of` is the box of the layer where the line starts. */
interface MeasurementLine {
  id: string
  of: Box
  upright: boolean
}

/**
 * Moves the line of a pinned measurement along the side where it starts. On the layer, its position is stored as a
 * share of the side's length. Outside, it is stored as the distance from the layer.
 */
export class MoveMeasurement implements Gesture {
  readonly label = 'Change measurement'
  readonly cursor = { kind: 'GRABBING' }

  constructor(
    readonly it: EngineInstance,
    readonly line: MeasurementLine,
  ) {
    it.steps.begin('step', this.label)
  }

  move({ page }: PointerInput) {
    const { of, upright, id } = this.line
    const [at, start, length] = upright ? [page.x, of.x, of.width] : [page.y, of.y, of.height]
    const share = length ? (at - start) / length : 0.5
    const round = (value: number) => Math.round(value * 100) / 100
    const place =
      share < 0
        ? { outer: round(at - start) }
        : share > 1
          ? { outer: round(at - start - length) }
          : { inner: round(share) }
    runCommand(this.it, 'MEASUREMENT_UPDATE', { id, ...place })
  }

  finish() {
    this.it.steps.commit()
  }

  cancel() {
    this.it.steps.cancel()
  }
}
