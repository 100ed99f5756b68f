import { PathBuilder } from '../../src/shared/look/path-data.ts'
import { type ActionKind, actionKind } from '../../src/shared/prototype/actions.ts'
import type { EnginePrototypeAction, PrototypeAction } from '../../src/shared/schema/index.ts'
import type { InteractionRef } from '../core-interfaces.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { fillPath } from '../look/draw-shapes.ts'
import type { CanvasPen } from './pen.ts'

/**
 * Draws icons for interactions that don't lead to a layer on the page, such as "Back" or "Open link". They appear at
 * the corner of their layer instead of an arrow.
 */

export interface InteractionIcon {
  layer: Layer
  ref: InteractionRef
  kind: ActionKind
  /** The centre on the canvas. */
  at: Vector
}

/** Radius of an interaction's icon, in CSS pixels. */
export const ICON_RADIUS = 9
const GAP = 4

/** Creates the icon of an interaction. `iconsBefore` is the number of the layer's icons to the right of it. */
export const createIcon = (
  layer: Layer,
  ref: InteractionRef,
  action: PrototypeAction | undefined,
  { x, y, width }: Box,
  iconsBefore: number,
): InteractionIcon => ({
  layer,
  ref,
  // the cast is safe: actions in schema and engine form differ only in the type of their ids
  kind: actionKind(action as EnginePrototypeAction | undefined),
  at: { x: x + width - iconsBefore * (2 * ICON_RADIUS + GAP), y },
})

/** Icons as polylines in a box of 12 × 12. */
const ARROW = ['3 6 9 6', '6.5 3.5 9 6 6.5 8.5']
const EQUALS = ['3.5 4.5 8.5 4.5', '3.5 7.5 8.5 7.5']
const PLAY = ['4.5 3.5 8.5 6 4.5 8.5 4.5 3.5']
const GLYPHS: Partial<Record<ActionKind, readonly string[]>> = {
  BACK: ['7.5 3 4.5 6 7.5 9'],
  CLOSE: ['3.7 3.7 8.3 8.3', '8.3 3.7 3.7 8.3'],
  URL: ['4 8 8 4', '4.8 4 8 4 8 7.2'],
  SET_VARIABLE: EQUALS,
  SET_VARIABLE_MODE: EQUALS,
  CONDITIONAL: ['3 6 5.5 6 8.8 3.5', '5.5 6 8.8 8.5'],
  VIDEO_PLAY: PLAY,
  VIDEO_SOUND: PLAY,
  VIDEO_SET_TIME: PLAY,
  VIDEO_JUMP: PLAY,
}

export function drawIcon(pen: CanvasPen, { kind, at }: InteractionIcon, color: string, isSelected: boolean) {
  pen.drawCircle(at.x, at.y, ICON_RADIUS, color, isSelected ? 'prototypeLabelText' : color)
  const lines = new PathBuilder()
  for (const line of GLYPHS[kind] ?? ARROW) {
    const points = line.split(' ').map(Number)
    lines.moveTo(at.x - 6 + points[0]!, at.y - 6 + points[1]!)
    for (let i = 2; i < points.length; i += 2) lines.lineTo(at.x - 6 + points[i]!, at.y - 6 + points[i + 1]!)
  }
  fillPath(pen.canvas, lines.path(), pen.strokePaint('prototypeLabelText', 1.5))
}
