import {
  boxContains,
  expandBox,
  type Matrix,
  multiply,
  transformedBounds,
} from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hasOwnPaints, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { Box, Layer } from '../layer.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { isBackdropEffect } from '../look/effects.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { isOpaqueColor, isVisiblePaint } from '../look/paints.ts'
import {
  copyPositionsIn,
  isFilledToEdges,
  MIN_OVERLAP,
  type PatternRepeat,
  patternRepeatOf,
} from '../look/pattern.ts'
import { visibleLayersIn, visiblePaintsIn } from './target.ts'

/**
 * Maximum number of layers in all repetitions of a pattern. Patterns with more are exported as an image, which other
 * programs display faster.
 */
const MAX_PATTERN_LAYERS = 20_000

/** A pattern as a layer that is repeated at many positions. */
export interface PatternRepetitions {
  readonly source: Layer
  /** Matrices from the repeated layer's coordinates to those of the painted layer. */
  readonly places: readonly Matrix[]
  /**
   * A colour to paint below repetitions that touch each other. Without it the page would be visible through the seams.
   */
  readonly ground: Paint | null
}

/**
 * Returns the repetitions of a pattern that cover a box in the layer's coordinates. Null if the pattern can only be
 * exported as an image.
 */
export function patternRepetitionsIn(paint: Paint, layer: Layer, box: Box): PatternRepetitions | null {
  const repeat = paint.type === 'PATTERN' ? patternRepeatOf(paint, layer) : null
  if (!repeat) return null
  const { source, step, corner, scale } = repeat
  const toLayer: Matrix = { m00: scale, m01: 0, m02: corner.x, m10: 0, m11: scale, m12: corner.y }
  const room = {
    x: (box.x - corner.x) / scale,
    y: (box.y - corner.y) / scale,
    width: box.width / scale,
    height: box.height / scale,
  }
  const layers = [...visibleLayersIn([source])]
  if ((room.width / step.x + 2) * (room.height / step.y + 2) * layers.length > MAX_PATTERN_LAYERS) return null
  if (layers.some((each) => each.get('effects').some(isBackdropEffect))) return null
  if ([...visiblePaintsIn([source])].some(([, { type }]) => type === 'PATTERN')) return null
  const joined = haveRepetitionsContact(repeat)
  const ground = joined ? edgeFillOf(source) : null
  if (joined && !ground) return null
  const places = [...copyPositionsIn(room, repeat)].map(([x, y]) =>
    multiply(toLayer, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }),
  )
  return { source, places, ground }
}

const haveRepetitionsContact = ({ source, step }: PatternRepeat): boolean =>
  (step.x < source.laid.size.x + MIN_OVERLAP || step.y < source.laid.size.y + MIN_OVERLAP) &&
  isFilledToEdges(source)

/**
 * Returns the fill of a repeated layer if nothing else is visible at the layer's edges. This colour can then hide the
 * seams between touching repetitions. Otherwise null.
 */
function edgeFillOf(source: Layer): Paint | null {
  const { x: width, y: height } = source.laid.size
  const inside = expandBox({ x: 0, y: 0, width, height }, -MIN_OVERLAP)
  const isInside = (child: Layer) => {
    const { x, y, width, height } = paintedBoundsOf(child)
    return (
      !child.get('visible') ||
      boxContains(inside, transformedBounds(visibleTransformInParent(child), x, y, width, height))
    )
  }
  const top = source.get('fillPaints').findLast(isVisiblePaint)
  const isPlain =
    hasOwnPaints(source) &&
    source.get('opacity') >= 1 &&
    !mixesWithBackground(source.get('blendMode')) &&
    !source.get('strokePaints').some(isVisiblePaint) &&
    !source.get('effects').some((effect) => effect.visible !== false)
  return top && isOpaqueColor(top) && isPlain && source.children.every(isInside) ? top : null
}
