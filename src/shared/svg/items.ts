import { type Box, unionBoxes } from '../geometry/matrix.ts'
import type { Subpath } from '../look/network-blob.ts'
import type { SvgPaint } from './paints.ts'

/** A layer on its way in, in the root's coordinates. */
export type SvgItem = GroupItem | ShapeItem

export interface GroupItem {
  kind: 'group'
  name: string
  opacity: number
  box: Box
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
  mask?: boolean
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
