import { type Box, unionBoxes } from '../geometry/matrix.ts'
import type { Subpath } from '../look/networkBlob.ts'
import type { MaskType } from '../schema/index.ts'
import type { SvgPaint } from './paints.ts'

/** What the coordinates of one drawing differ by without meaning it */
const ROUNDING = 0.01

/** A layer on its way in, in the root's coordinates. */
export type SvgItem = GroupItem | ShapeItem

export interface GroupItem {
  kind: 'group'
  name: string
  opacity: number
  box: Box
  mask?: MaskType
  children: SvgItem[]
  /** It keeps its box and cuts off what sticks out. */
  frame?: boolean
}

export interface ShapeItem {
  kind: 'shape'
  name: string
  opacity: number
  box: Box
  type: 'VECTOR' | 'ROUNDED_RECTANGLE' | 'ELLIPSE'
  paths: Subpath[]
  evenOdd: boolean
  cornerRadius?: number
  fills: SvgPaint[]
  strokes: SvgPaint[]
  strokeWidth: number
  cap: 'NONE' | 'ROUND' | 'SQUARE'
  join: 'MITER' | 'ROUND' | 'BEVEL'
  miter: number
  dash: number[]
  mask?: MaskType
  backgroundBlur?: number
}

/** A group that has no name and only one child says nothing: the child stands for it, unless the group is `forced`. */
export function group(
  children: SvgItem[],
  name: string | undefined,
  opacity: number,
  forced = false,
): SvgItem[] {
  const box = unionBoxes(children.map((child) => child.box))
  if (!box) return []
  const [first] = children
  if (children.length === 1 && !name && !forced) return [{ ...first, opacity: first.opacity * opacity }]
  return [{ kind: 'group', name: name ?? 'Group', opacity, box, children }]
}

/** Whether a mask leaves nothing out: some programs put a plain one around every icon that they export. */
export function showsAll(mask: SvgItem, items: readonly SvgItem[]): boolean {
  if (mask.kind !== 'shape' || mask.type !== 'ROUNDED_RECTANGLE' || mask.cornerRadius) return false
  const [fill] = mask.fills
  if (mask.opacity < 1 || fill?.kind !== 'solid' || fill.opacity < 1) return false
  const { r, g, b } = fill.color
  return (mask.mask === 'ALPHA' || r + g + b === 3) && items.every((item) => liesIn(item, mask.box))
}

function liesIn(item: SvgItem, area: Box): boolean {
  if (item.kind === 'group') return item.children.every((child) => liesIn(child, area))
  const { box, strokes, strokeWidth, join, miter } = item
  const reach = strokes.length > 0 ? (strokeWidth / 2) * (join === 'MITER' ? Math.max(miter, 1.5) : 1.5) : 0
  return (
    box.x - reach >= area.x - ROUNDING &&
    box.y - reach >= area.y - ROUNDING &&
    box.x + box.w + reach <= area.x + area.w + ROUNDING &&
    box.y + box.h + reach <= area.y + area.h + ROUNDING
  )
}
