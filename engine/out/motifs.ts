import { boundsOf, contains, grown, type Matrix, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { paintsItself, placeWithin } from '../doc/layers.ts'
import type { Box, Layer } from '../layer.ts'
import { blends } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'
import { isBackdropEffect } from '../look/effects.ts'
import { isOpaque, isShown } from '../look/paints.ts'
import { fillsBox, HAIR, placesIn, type Repeat, repeatOf } from '../look/pattern.ts'
import { shownLayers, shownPaints } from './target.ts'

/** With more layers in all its motifs, a pattern keeps readers busy for longer than its picture. */
const MOST_LAYERS = 20_000

/** A pattern as one layer in many places. */
export interface Motifs {
  readonly source: Layer
  /** From its own space to that of the layer it paints */
  readonly places: readonly Matrix[]
  /** What lies under motifs that touch, or the page would show through their edges */
  readonly ground: Paint | null
}

/** The motifs that a paint lays over a box of its layer's space; null where only a picture shows them as they are. */
export function motifsIn(paint: Paint, layer: Layer, box: Box): Motifs | null {
  const repeat = paint.type === 'PATTERN' ? repeatOf(paint, layer) : null
  if (!repeat) return null
  const { source, step, corner, scale } = repeat
  const toLayer: Matrix = { m00: scale, m01: 0, m02: corner.x, m10: 0, m11: scale, m12: corner.y }
  const room = {
    x: (box.x - corner.x) / scale,
    y: (box.y - corner.y) / scale,
    width: box.width / scale,
    height: box.height / scale,
  }
  const layers = [...shownLayers([source])]
  if ((room.width / step.x + 2) * (room.height / step.y + 2) * layers.length > MOST_LAYERS) return null
  if (layers.some((each) => each.get('effects').some(isBackdropEffect))) return null
  if ([...shownPaints([source])].some(([, { type }]) => type === 'PATTERN')) return null
  const joined = touches(repeat)
  const ground = joined ? groundOf(source) : null
  if (joined && !ground) return null
  const places = [...placesIn(room, repeat)].map(([x, y]) =>
    multiply(toLayer, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }),
  )
  return { source, places, ground }
}

const touches = ({ source, step }: Repeat): boolean =>
  (step.x < source.laid.size.x + HAIR || step.y < source.laid.size.y + HAIR) && fillsBox(source)

/** The one colour along all edges of a layer that touches its like on every side; null for all others. */
function groundOf(source: Layer): Paint | null {
  const { x: width, y: height } = source.laid.size
  const inside = grown({ x: 0, y: 0, width, height }, -HAIR)
  const isInside = (child: Layer) => {
    const { x, y, width, height } = drawnBounds(child)
    return !child.get('visible') || contains(inside, boundsOf(placeWithin(child), x, y, width, height))
  }
  const top = source.get('fillPaints').findLast(isShown)
  const isPlain =
    paintsItself(source) &&
    source.get('opacity') >= 1 &&
    !blends(source.get('blendMode')) &&
    !source.get('strokePaints').some(isShown) &&
    !source.get('effects').some((effect) => effect.visible !== false)
  return top && isOpaque(top) && isPlain && source.children.every(isInside) ? top : null
}
