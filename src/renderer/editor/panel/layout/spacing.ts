import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import {
  type Box,
  boundsOf,
  IDENTITY,
  invert,
  type Matrix,
  multiply,
  unionBoxes,
} from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isGroup, worldTransform } from '../../controller/geometry.ts'
import { readLayers } from '../handlers.ts'
import { childIds, parentOf } from '../hooks.ts'

/** The room between layers that no layout arranges, and frames that take the size of what is in them. */

export type Axis = 'x' | 'y'
export interface SpacingItem {
  id: string
  /** Upright, on the page. */
  box: Box
}

/** Gaps closer than this count as the same. */
const EPS = 0.01
const SIDE = { x: ['x', 'w'], y: ['y', 'h'] } as const
const NO_SIZE = { x: 0, y: 0 }

/** The layers of a single group, else the selected ones when there are several. */
export function spacingItems(ed: EditorController, nodes: readonly NodeRecord[]): SpacingItem[] {
  const [first, more] = nodes
  const inside = !more && first && (isGroup(first) || first.type === 'BOOLEAN_OPERATION')
  const layers = more ? nodes : inside ? readLayers(ed, childIds(ed, first.guid)) : []
  return layers
    .filter((node) => node.visible !== false)
    .map((node) => ({
      id: node.guid,
      box: boundsOf(worldTransform(ed, node), node.size ?? NO_SIZE),
    }))
}

/** Layers that start together keep the order they have. */
function inOrder(items: readonly SpacingItem[], axis: Axis): SpacingItem[] {
  const [at] = SIDE[axis]
  return [...items].sort((a, b) => a.box[at] - b.box[at])
}

/** The axes on which the layers lie one after the other, rather than on top of each other. */
export function spacingAxes(items: readonly SpacingItem[]): Axis[] {
  return (['x', 'y'] as const).filter((axis) => {
    const [at, extent] = SIDE[axis]
    let first = items[0]?.box
    for (const { box } of items) if (first && box[at] < first[at]) first = box
    const end = first ? first[at] + first[extent] - EPS : 0
    return items.some(({ box }) => box !== first && box[at] >= end)
  })
}

export function spacingOf(items: readonly SpacingItem[], axis: Axis): number | 'mixed' {
  const [at, extent] = SIDE[axis]
  const row = inOrder(items, axis)
  const gaps = row.slice(1).map(({ box }, i) => {
    const before = (row[i] as SpacingItem).box
    return box[at] - before[at] - before[extent]
  })
  const [first = 0] = gaps
  if (gaps.some((gap) => Math.abs(gap - first) > EPS)) return 'mixed'
  return Math.round(first * 100) / 100 + 0
}

/** How far each layer moves along the axis; the first one stays. */
export function respace(items: readonly SpacingItem[], axis: Axis, gap: number): Map<string, number> {
  const [at, extent] = SIDE[axis]
  const moves = new Map<string, number>()
  let end: number | null = null
  for (const { id, box } of inOrder(items, axis)) {
    const start: number = end === null ? box[at] : end + gap
    if (Math.abs(start - box[at]) > 1e-9) moves.set(id, start - box[at])
    end = start + box[extent]
  }
  return moves
}

const spaceOf = (ed: EditorController, parent: NodeRecord | null): Matrix =>
  parent ? worldTransform(ed, parent) : IDENTITY

export function writeSpacing(
  ed: EditorController,
  refs: readonly string[],
  axis: Axis,
  gap: number,
  info: Pick<ChangeInfo, 'final'>,
): void {
  ed.edit(axis === 'x' ? 'Horizontal spacing' : 'Vertical spacing', info, () => {
    for (const [id, by] of respace(spacingItems(ed, readLayers(ed, refs)), axis, gap)) {
      const node = ed.store.readNode(id)
      if (!node) continue
      const { m00, m01, m10, m11 } = invert({ ...spaceOf(ed, parentOf(ed, node)), m02: 0, m12: 0 })
      const transform = node.transform ?? IDENTITY
      const [x, y] = axis === 'x' ? [m00 * by, m10 * by] : [m01 * by, m11 * by]
      ed.engine.setProps([id], {
        transform: { ...transform, m02: transform.m02 + x, m12: transform.m12 + y },
      })
    }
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
