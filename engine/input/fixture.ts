import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { PointerType } from '../engine.ts'
import { documentOf, type TestEngine, testEngine } from '../fixture.ts'
import { CanvasInput } from './input.ts'

export type Place = readonly [x: number, y: number]

/** Creates an engine that accepts pointer input. Positions on the canvas and on the page are the same. */
export function createEngineWithInput(...layers: EngineNodeChange[]): TestEngine {
  const engine = testEngine(documentOf(...layers))
  engine.setViewport(800, 800, 1, 800, 800)
  engine.it.input = new CanvasInput(engine.it)
  return engine
}

/** Moves the pointer with its button held. A single position is a click. */
export function simulateDrag(
  engine: TestEngine,
  [from, ...way]: readonly Place[],
  modifiers: Partial<PointerInput> = {},
) {
  const held = { shift: false, alt: false, primary: false, ctrl: false, ...modifiers }
  const send = (type: number, [x, y]: Place) =>
    engine.it.input!.handlePointer({
      type,
      x,
      y,
      page: { x, y },
      button: 0,
      clicks: 1,
      kind: 0,
      ...held,
    } as PointerInput)
  send(PointerType.DOWN, from)
  for (const to of way) send(PointerType.MOVE, to)
  send(PointerType.UP, way.at(-1) ?? from)
}
