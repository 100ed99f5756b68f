import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import {
  type Box,
  boundsOf,
  IDENTITY,
  type Matrix,
  multiply,
  unionBoxes,
} from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isGroup, worldTransform } from '../../controller/geometry.ts'
import { readLayers, writeEach } from '../handlers.ts'
import { childIds, parentOf } from '../hooks.ts'
import { roundPanel } from '../mixed.ts'
import { moveBy } from '../position/place.ts'

/** The room between layers that no layout arranges, and frames that take the size of what is in them. */

export type Axis = 'x' | 'y'
export interface SpacingItem {
  id: string
  /** Upright, on the page. */
  box: Box
}

/** Gaps closer than this count as the same. */
const EPS = 0.01
const NO_SIZE = { x: 0, y: 0 }

/** The layers of a single group, else the selected ones when there are several. */
export function spacingItems(ed: EditorController, nodes: readonly NodeRecord[]): SpacingItem[] {
  const [first, more] = nodes
  const inside = !more && first && (isGroup(first) || first.type === 'BOOLEAN_OPERATION')
  const layers = more ? nodes : inside ? readLayers(ed, childIds(ed, first.guid)) : []
  const spaceOf = spaces(ed)
  return layers
    .filter((node) => node.visible !== false)
    .map((node) => {
      const [space, own] = [spaceOf(node), node.transform ?? IDENTITY]
      return {
        id: node.guid,
        box: boundsOf(space === IDENTITY ? own : multiply(space, own), node.size ?? NO_SIZE),
      }
    })
}

/** From a layer's parent to the page, worked out once for all siblings. */
function spaces(ed: EditorController): (node: NodeRecord) => Matrix {
  const known = new Map<string | undefined, Matrix>()
  return (node) => {
    let space = known.get(node.parentIndex?.guid)
    if (space) return space
    const parent = parentOf(ed, node)
    space = parent ? worldTransform(ed, parent) : IDENTITY
    known.set(node.parentIndex?.guid, space)
    return space
  }
}

const startOf = ({ box }: SpacingItem, axis: Axis) => (axis === 'x' ? box.x : box.y)
const extentOf = ({ box }: SpacingItem, axis: Axis) => (axis === 'x' ? box.w : box.h)

/** Layers that start together keep the order they have. */
const inOrder = (items: readonly SpacingItem[], axis: Axis): SpacingItem[] =>
  items.toSorted((a, b) => startOf(a, axis) - startOf(b, axis))

/** The axes on which the layers lie one after the other, rather than on top of each other. */
export function spacingAxes(items: readonly SpacingItem[]): Axis[] {
  return (['x', 'y'] as const).filter((axis) => {
    let [first] = items
    if (!first) return false
    for (const item of items) if (startOf(item, axis) < startOf(first, axis)) first = item
    const end = startOf(first, axis) + extentOf(first, axis) - EPS
    return items.some((item) => item !== first && startOf(item, axis) >= end)
  })
}

export function spacingOf(items: readonly SpacingItem[], axis: Axis): number | 'mixed' {
  let first: number | undefined
  let end: number | undefined
  for (const item of inOrder(items, axis)) {
    const start = startOf(item, axis)
    if (end !== undefined) {
      first ??= start - end
      if (Math.abs(start - end - first) > EPS) return 'mixed'
    }
    end = start + extentOf(item, axis)
  }
  return roundPanel(first ?? 0)
}

/** How far each layer moves along the axis; the first one stays. */
export function respace(items: readonly SpacingItem[], axis: Axis, gap: number): Map<string, number> {
  const moves = new Map<string, number>()
  let end: number | null = null
  for (const item of inOrder(items, axis)) {
    const now = startOf(item, axis)
    const start: number = end === null ? now : end + gap
    if (Math.abs(start - now) > 1e-9) moves.set(item.id, start - now)
    end = start + extentOf(item, axis)
  }
  return moves
}

export function writeSpacing(
  ed: EditorController,
  refs: readonly string[],
  axis: Axis,
  gap: number,
  info: Pick<ChangeInfo, 'final'>,
): void {
  ed.edit(axis === 'x' ? 'Horizontal spacing' : 'Vertical spacing', info, () => {
    const moves = respace(spacingItems(ed, readLayers(ed, refs)), axis, gap)
    const spaceOf = spaces(ed)
    writeEach(ed, [...moves.keys()], (node) => moveBy(node, spaceOf(node), axis, moves.get(node.guid) ?? 0))
  })
}

const FITTED = new Set(['FRAME', 'SECTION', 'SYMBOL'])

const canFit = (node: NodeRecord) =>
  FITTED.has(node.type) && !isGroup(node) && (node.stackMode ?? 'NONE') === 'NONE'

/** Frames take the size of what shows in them; nothing moves on the page. */
export function resizeToFit(ed: EditorController, refs: readonly string[]): void {
  ed.batch('Resize to fit', () => {
    for (const frame of readLayers(ed, refs).filter(canFit)) {
      const children = readLayers(ed, childIds(ed, frame.guid))
      const box = unionBoxes(
        children
          .filter((child) => child.visible !== false)
          .map((child) => boundsOf(child.transform ?? IDENTITY, child.size ?? NO_SIZE)),
      )
      if (!box || box.w <= 0 || box.h <= 0) continue
      const moved = multiply(frame.transform ?? IDENTITY, { ...IDENTITY, m02: box.x, m12: box.y })
      // the children are put back by hand: their constraints must not answer this resize
      ed.engine.setProps(
        [frame.guid],
        { transform: moved, size: { x: box.w, y: box.h } },
        { keepChildren: true },
      )
      for (const { guid, transform = IDENTITY } of children)
        ed.engine.setProps([guid], {
          transform: { ...transform, m02: transform.m02 - box.x, m12: transform.m12 - box.y },
        })
    }
  })
}
