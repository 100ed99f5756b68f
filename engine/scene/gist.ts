import type { Box } from '../../src/shared/geometry/matrix.ts'
import { clipsChildren } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { roughHeight } from '../look/bounds.ts'

/** What they show changes far from a child that changes. */
const MADE_OF_CHILDREN = new Set(['BOOLEAN_OPERATION', 'TRANSFORM'])
const BOXES = new Set(['ROUNDED_RECTANGLE', 'RECTANGLE', 'ELLIPSE', 'FRAME'])

const KNOWN = 1
export const VISIBLE = 2
export const CLIPS = 4
/** Neither it nor a change in it makes layers around it look different. */
export const QUIET = 8
/** It ends at its size, without strokes and effects. */
export const BOX = 16

/** What matters here of a layer that looks as its record says; 0 for others. */
export function gistOf(layer: DocNode): number {
  const rec = layer.whole
  if (!rec) return 0
  if (layer.gist) return layer.gist
  const plain = !rec.effects?.length
  return (layer.gist =
    KNOWN |
    (layer.get('visible') ? VISIBLE : 0) |
    (clipsChildren(layer) ? CLIPS : 0) |
    (plain && !rec.mask && !MADE_OF_CHILDREN.has(rec.type!) ? QUIET : 0) |
    (plain && BOXES.has(rec.type!) && !rec.strokePaints?.length ? BOX : 0))
}

/** Whether it makes something else of what lies in it, such as copies or a shadow, which reaches further. */
export const changesInside = (layer: DocNode): boolean =>
  !(gistOf(layer) & QUIET) && (layer.get('effects').length > 0 || MADE_OF_CHILDREN.has(layer.type))

/**
 * A text in a box of a set size may run over it. Setting every text of a page only to learn that would keep the first
 * picture waiting, so inside containers a box is taken that is surely large enough.
 */
export function roughBox(layer: DocNode): Box | null {
  const { rec } = layer
  if (layer.over !== null || rec.effects?.length || rec.strokePaints?.length) return null
  const { x, y } = layer.size
  if (BOXES.has(rec.type!)) return { x: 0, y: 0, width: x, height: y }
  if (rec.type !== 'TEXT' || rec.textAutoResize || layer.parent?.rec.type === 'CANVAS') return null
  const font = rec.fontSize ?? 12
  const over = Math.max(0, roughHeight(layer) - y) + font
  const above = (rec.textAlignVertical ?? 'TOP') === 'TOP' ? font : over
  return { x: -font, y: -above, width: x + 2 * font, height: above + y + over }
}
