import { type Box, unionBoxes } from '../geometry/matrix.ts'
import type { Subpath } from '../look/paths-to-network.ts'
import type { SvgPaint } from './paints.ts'

/** A layer that will be created. Its coordinates are those of the drawing's outermost element. */
export type SvgItem = GroupItem | ShapeItem

export interface GroupItem {
  kind: 'group'
  name: string
  opacity: number
  box: Box
  children: SvgItem[]
  /** Whether the group becomes a frame, which keeps its size and cuts off everything outside. */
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
  mask?: boolean
  backgroundBlur?: number
}

/**
 * Groups layers. A group without a name that has only one child is omitted, unless it is `forceGroup`. The child is
 * returned instead.
 */
export function groupItems(
  children: SvgItem[],
  name: string | undefined,
  opacity: number,
  forceGroup = false,
): SvgItem[] {
  const box = unionBoxes(children.map((child) => child.box))
  if (!box) return []
  const [first] = children
  if (children.length === 1 && !name && !forceGroup) return [{ ...first, opacity: first.opacity * opacity }]
  return [{ kind: 'group', name: name ?? 'Group', opacity, box, children }]
}
