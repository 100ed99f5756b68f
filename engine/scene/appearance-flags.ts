import type { Box } from '../../src/shared/geometry/matrix.ts'
import { clipsChildren } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { estimateTextHeight } from '../look/painted-bounds.ts'

/**
 * Types of layers whose appearance is computed from all their children. If one child changes, any part of the layer can
 * look different.
 */
const COMPUTED_FROM_CHILDREN = new Set(['BOOLEAN_OPERATION', 'TRANSFORM'])
const BOX_TYPES = new Set(['ROUNDED_RECTANGLE', 'RECTANGLE', 'ELLIPSE', 'FRAME'])

/**
 * A bit that is always set in computed appearance flags (see `appearanceFlagsOf`). So flags of 0 mean that they must be
 * computed again.
 */
const IS_KNOWN = 1
export const IS_VISIBLE = 2
export const CLIPS_CHILDREN = 4
/**
 * The flag of layers that have no effects, aren't masks, and aren't computed from their children. Changes in such a
 * layer don't affect how the layers around it look.
 */
export const AFFECTS_NO_OTHERS = 8
/** The flag of plain boxes, which paint nothing outside their size, such as a stroke or a shadow. */
export const IS_PLAIN_BOX = 16

/**
 * Returns a few facts about a layer's appearance, as bits. Returns 0 if the layer's record isn't enough to know them,
 * because variables, styles or a component change what the layer shows.
 */
export function appearanceFlagsOf(layer: DocNode): number {
  const rec = layer.visibleRecord
  if (!rec) return 0
  if (layer.appearanceFlags) return layer.appearanceFlags
  const plain = !rec.effects?.length
  return (layer.appearanceFlags =
    IS_KNOWN |
    (layer.get('visible') ? IS_VISIBLE : 0) |
    (clipsChildren(layer) ? CLIPS_CHILDREN : 0) |
    (plain && !rec.mask && !COMPUTED_FROM_CHILDREN.has(rec.type!) ? AFFECTS_NO_OTHERS : 0) |
    (plain && BOX_TYPES.has(rec.type!) && !rec.strokePaints?.length ? IS_PLAIN_BOX : 0))
}

/**
 * Whether a layer changes how its contents look, for example by a shadow or by repeating them. A change of one child
 * can then be visible anywhere in the layer.
 */
export const changesHowChildrenLook = (layer: DocNode): boolean =>
  !(appearanceFlagsOf(layer) & AFFECTS_NO_OTHERS) &&
  (layer.get('effects').length > 0 || COMPUTED_FROM_CHILDREN.has(layer.type))

/**
 * Returns a box that is large enough for everything that a simple layer paints, or null if the layer must be measured.
 * A text can be longer than its box. Laying out all texts of a page to find out would delay the first frame, so their
 * height is estimated.
 */
export function estimatePaintedBox(layer: DocNode): Box | null {
  const { rec } = layer
  if (layer.differingFields !== null || rec.effects?.length || rec.strokePaints?.length) return null
  const { x, y } = layer.size
  if (BOX_TYPES.has(rec.type!)) return { x: 0, y: 0, width: x, height: y }
  if (rec.type !== 'TEXT' || rec.textAutoResize || layer.parent?.rec.type === 'CANVAS') return null
  const font = rec.fontSize ?? 12
  const over = Math.max(0, estimateTextHeight(layer) - y) + font
  const above = (rec.textAlignVertical ?? 'TOP') === 'TOP' ? font : over
  return { x: -font, y: -above, width: x + 2 * font, height: above + y + over }
}
