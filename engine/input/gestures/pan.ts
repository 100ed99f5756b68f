/*
 * Offsets the camera held since construction by the pointer's total distance from the press, so
 * repeated moves don't add up.
 */
import type { Gesture, PointerInput } from '../../core-interfaces.ts'
import type { EngineInstance } from '../../instance.ts'

/** Moves the view with the pointer. */
export class PanView implements Gesture {
  readonly cursor = { kind: 'GRABBING' }
  readonly #camera

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
  ) {
    this.#camera = it.camera
  }

  /**
   * With a starting camera x of 50 and a press at 100, a pointer at 130 gives 80.
   */
  move({ x, y }: PointerInput) {
    const from = this.#camera
    this.it.setCamera({ x: from.x + x - this.press.x, y: from.y + y - this.press.y, zoom: from.zoom })
  }

  finish() {}
}
