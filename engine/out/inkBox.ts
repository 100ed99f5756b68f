/*
 * Finds how far a layer's drawing reaches once a matrix is applied. inkBox joins the boxes of
 * fill, stroke and children, calling itself for each child with the matrices multiplied, and
 * widens the result for effects last. Null means nothing drawn all the way through, and unionOf
 * passes over it.
 */
import { pathBounds, transformPath } from '../../src/shared/look/path.ts'
import { boundsOf, multiply } from '../doc/matrix.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { clipsChildren, effectReach } from '../look/bounds.ts'
import { isGroup, outline } from '../look/outline.ts'
import { isShown } from '../look/paints.ts'
import { contentBox, repeatPlaces } from '../look/repeats.ts'
import { hasStroke, lineInk, strokeSplit } from '../look/stroke.ts'
import { textOutline } from '../look/text.ts'

/**
 * With one null the other box itself comes back, not a copy.
 */
export const unionOf = (a: Box | null, b: Box | null): Box | null => {
  if (!a || !b) return a ?? b
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

/**
 * Boxes that merely share an edge give null: 0 to 10 and 10 to 20 leave a width of 0.
 */
export function meet(a: Box, b: Box): Box | null {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

/** The upright box of what a layer really draws under a matrix; null when it draws nothing. */
export function inkBox(layer: Layer, m: Matrix): Box | null {
  const type = layer.get('type')
  if (type === 'SLICE' || layer.get('opacity') <= 0) return null
  const { x: w, y: h } = layer.laid.size
  let ink: Box | null = null
  const text = type === 'TEXT' || type === 'TEXT_PATH'
  const own = !isGroup(layer)
  const path = text ? textOutline(layer) : outline(layer).fill
  if (own && (layer.get('fillPaints').some(isShown) || outline(layer).regions) && path.verbs.length > 0) {
    const shape = outline(layer)
    // When all of shape.box is 0, the layer's size gives the box without transforming the path.
    ink = !text && shape.box?.every((r) => r === 0) ? boundsOf(m, 0, 0, w, h) : tight(transformPath(path, m))
  }
  // A stroke with no outer part takes the branch below, where the size box is enough.
  if (own && hasStroke(layer) && strokeSplit(layer).outer > 0)
    ink = unionOf(ink, tight(transformPath(lineInk(layer), m)))
  else if (own && hasStroke(layer) && outline(layer).line.verbs.length > 0)
    ink = unionOf(ink, boundsOf(m, 0, 0, w, h))
  if (type !== 'BOOLEAN_OPERATION') {
    let inner: Box | null = null
    // The single null runs the loop once with the matrix unchanged.
    const places =
      type === 'TRANSFORM' ? repeatPlaces(contentBox(layer), layer.get('transformModifiers')) : [null]
    for (const place of places) {
      const at = place ? multiply(m, place) : m
      for (const child of layer.children) {
        if (child.get('visible') && !child.get('mask')) {
          inner = unionOf(inner, inkBox(child, multiply(at, child.laid.transform)))
        }
      }
    }
    // Clipped before the union, so that the layer's own stroke may still reach past its size.
    if (inner && clipsChildren(layer)) inner = meet(inner, boundsOf(m, 0, 0, w, h))
    ink = unionOf(ink, inner)
  }
  if (!ink) return null
  // One factor for both axes: scales of 2 and 8 give 4, so a reach of 10 becomes 40.
  const scale = Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10))
  // Left, top, right, bottom. Effects don't add up: reaches of 5 and 8 on one side give 8.
  const reach = [0, 0, 0, 0]
  for (const e of layer.get('effects'))
    effectReach(e).forEach((v, i) => (reach[i] = Math.max(reach[i], v * scale)))
  return {
    x: ink.x - reach[0],
    y: ink.y - reach[1],
    width: ink.width + reach[0] + reach[2],
    height: ink.height + reach[1] + reach[3],
  }
}

function tight(path: Parameters<typeof pathBounds>[0]): Box | null {
  const b = pathBounds(path)
  return b && { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 }
}
