import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { isAutoLayoutMode, isDesign, isGroup, isInstance } from '../../../../shared/document/layer-kinds.ts'
import { type Axis, groupIntoLanes, type Lane, sortAlongAxis } from '../../../../shared/geometry/lanes.ts'
import {
  areMatricesEqual,
  type Box,
  boundsOfLayer,
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  unionBoxes,
} from '../../../../shared/geometry/matrix.ts'
import { fixedSizingIfFilling } from '../../../../shared/geometry/sizing.ts'
import type { EditorController } from '../../controller/controller.ts'
import { nodeToPageTransform } from '../../controller/geometry.ts'
import { readLayers, startOrContinueGesture, writeLayerFields } from '../handlers.ts'
import { childIds, parentLayerOf } from '../hooks.ts'
import { roundForPanel } from '../mixed.ts'
import { transformAfterMoveBy } from '../position/layer-position.ts'

/** A layer whose distance to its neighbours is measured or changed. */
export interface SpacingItem {
  id: string
  /** The layer's bounding box in page coordinates. */
  box: Box
}

/** Largest difference between gaps that count as equal, in px. */
const GAP_TOLERANCE = 0.01
const NO_SIZE = { x: 0, y: 0 }

/**
 * Returns the visible layers whose distances the spacing fields show: the selected layers, or the children of a single
 * selected group.
 */
function layersForSpacing(ed: EditorController, nodes: readonly NodeRecord[]): NodeRecord[] {
  const [first, more] = nodes
  const inside = !more && first && (isGroup(first) || first.type === 'BOOLEAN_OPERATION')
  const layers = more ? nodes : inside ? readLayers(ed, childIds(ed, first.guid)) : []
  return layers.filter((node) => node.visible !== false)
}

type TransformOf = ReturnType<typeof createParentTransformLookup>

function toSpacingItem(node: NodeRecord, parentTransformOf: TransformOf): SpacingItem {
  const [space, own] = [parentTransformOf(node), node.transform ?? IDENTITY_MATRIX]
  return {
    id: node.guid,
    box: boundsOfLayer(space === IDENTITY_MATRIX ? own : multiply(space, own), node.size ?? NO_SIZE),
  }
}

/**
 * Returns everything that the spacing fields show, as one string, so that they only render when it changes. Returns
 * null if the layers have different parents or a rotated parent. The fields then always render.
 */
export function spacingSignature(ed: EditorController, nodes: readonly NodeRecord[]): string | null {
  const [first] = nodes
  const parent = first?.parentIndex?.guid
  if (!first || nodes.some((node) => node.parentIndex?.guid !== parent)) return null
  const { m00, m01, m10, m11 } = createParentTransformLookup(ed)(first)
  if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return null
  const items = spacingItems(ed, nodes)
  return [axesWithSpacing(items).join(''), commonSpacing(items, 'x'), commonSpacing(items, 'y')].join()
}

export function spacingItems(ed: EditorController, nodes: readonly NodeRecord[]): SpacingItem[] {
  const spaceOf = createParentTransformLookup(ed)
  return layersForSpacing(ed, nodes).map((node) => toSpacingItem(node, spaceOf))
}

/**
 * Returns a function that returns the transform from a layer's parent to the page. The result is cached for the layer's
 * siblings.
 */
function createParentTransformLookup(ed: EditorController): (node: NodeRecord) => Matrix {
  const known = new Map<string | undefined, Matrix>()
  return (node) => {
    let space = known.get(node.parentIndex?.guid)
    if (space) return space
    const parent = parentLayerOf(ed, node)
    space = parent ? nodeToPageTransform(ed, parent) : IDENTITY_MATRIX
    known.set(node.parentIndex?.guid, space)
    return space
  }
}

const startOf = ({ box }: SpacingItem, axis: Axis) => (axis === 'x' ? box.x : box.y)
const extentOf = ({ box }: SpacingItem, axis: Axis) => (axis === 'x' ? box.width : box.height)

const AXES = ['x', 'y'] as const

/**
 * Whether each layer starts and ends after the one before, like overlapping cards in a row. False if one layer covers
 * another.
 */
function areStaggered(items: readonly SpacingItem[], axis: Axis): boolean {
  return sortAlongAxis(items, axis).every((item, at, all) => {
    const before = all[at - 1]
    if (!before) return true
    const start = startOf(item, axis) - startOf(before, axis)
    return start > GAP_TOLERANCE && start + extentOf(item, axis) - extentOf(before, axis) > GAP_TOLERANCE
  })
}

function distanceOfStarts(items: readonly SpacingItem[], axis: Axis): number {
  const ordered = sortAlongAxis(items, axis)
  return startOf(ordered.at(-1) as SpacingItem, axis) - startOf(ordered[0] as SpacingItem, axis)
}

/**
 * Returns the axes on which the layers have a spacing: `x` if some are side by side, `y` if some are above each other.
 * If all layers overlap, returns the axis along which they are staggered, like cards in a row.
 */
export function axesWithSpacing(items: readonly SpacingItem[]): Axis[] {
  if (items.length < 2) return []
  const apart = AXES.filter((axis) => {
    let [first] = items as [SpacingItem]
    for (const item of items) if (startOf(item, axis) < startOf(first, axis)) first = item
    const end = startOf(first, axis) + extentOf(first, axis) - GAP_TOLERANCE
    return items.some((item) => item !== first && startOf(item, axis) >= end)
  })
  if (apart.length > 0) return apart
  const along = distanceOfStarts(items, 'x') >= distanceOfStarts(items, 'y') ? 'x' : 'y'
  return areStaggered(items, along) ? [along] : []
}

/**
 * Above this number of layers, `commonSpacing` first calls `hasUnequalGaps`, because sorting the layers into columns or
 * rows is slow.
 */
const MAX_SORTED_LAYERS = 1000

/**
 * A quick check that finds most unequal gaps without sorting the layers: the gaps can't be equal if the first one
 * differs from the average. If it returns false, they may still be unequal.
 */
function hasUnequalGaps(items: readonly SpacingItem[], axis: Axis): boolean {
  let [first, second, last]: (SpacingItem | undefined)[] = []
  let room = 0
  for (const item of items) {
    const start = startOf(item, axis)
    if (!first || start < startOf(first, axis)) [first, second] = [item, first]
    else if (!second || start < startOf(second, axis)) second = item
    if (!last || start >= startOf(last, axis)) last = item
    room -= extentOf(item, axis)
  }
  if (!first || !second || !last) return false
  const gap = startOf(second, axis) - startOf(first, axis) - extentOf(first, axis)
  room += startOf(last, axis) + extentOf(last, axis) - startOf(first, axis)
  return Math.abs(room / (items.length - 1) - gap) > 2 * GAP_TOLERANCE
}

export function commonSpacing(items: readonly SpacingItem[], axis: Axis): number | 'mixed' {
  if (items.length > MAX_SORTED_LAYERS && hasUnequalGaps(items, axis)) return 'mixed'
  let first: number | undefined
  let last: Lane<SpacingItem> | undefined
  for (const lane of groupIntoLanes(items, axis)) {
    if (last) {
      const gap = lane.start - last.end
      first ??= gap
      if (Math.abs(gap - first) > GAP_TOLERANCE) return 'mixed'
    }
    last = lane
  }
  return roundForPanel(first ?? 0)
}

/** The new gap between layers, or a function that calculates it from each current gap. */
export type Gap = number | ((own: number) => number)

/** Returns how far each layer has to move along the axis to get the wanted gaps. The first layer stays in place. */
export function offsetsForGap(items: readonly SpacingItem[], axis: Axis, gap: Gap): Map<string, number> {
  const moves = new Map<string, number>()
  let last: { end: number; move: number } | null = null
  for (const { start, end, items: moved } of groupIntoLanes(items, axis)) {
    let move = 0
    if (last) {
      const next = typeof gap === 'number' ? gap : gap(start - last.end)
      move = last.end + last.move + next - start
    }
    if (Math.abs(move) > 1e-9) for (const { id } of moved) moves.set(id, move)
    last = { end, move }
  }
  return moves
}

export function writeSpacing(
  ed: EditorController,
  layerIds: readonly string[],
  axis: Axis,
  gap: Gap,
  info: Pick<ChangeInfo, 'final'>,
): void {
  const label = axis === 'x' ? 'Horizontal spacing' : 'Vertical spacing'
  const layers = layersForSpacing(ed, readLayers(ed, layerIds))
  const ids = layers.map(({ guid }) => guid)
  const starts = startOrContinueGesture(ed, label, info, ids)
  const began = layers.map((node) => starts?.get(node.guid) ?? node)
  const spaceThen = starts ? parentTransformsAtStart(ed, starts) : createParentTransformLookup(ed)
  ed.edit(label, info, () => {
    const spaceNow = createParentTransformLookup(ed)
    const moves = offsetsForGap(
      began.map((node) => toSpacingItem(node, spaceThen)),
      axis,
      gap,
    )
    // during a drag, also write layers that don't move: an earlier value may have moved them
    const moved = starts ? ids : [...moves.keys()]
    const move = (node: NodeRecord, start: NodeRecord) => {
      const [then, now] = [spaceThen(start), spaceNow(node)]
      const placed = transformAfterMoveBy(start, then, axis, moves.get(start.guid) ?? 0)
      return areMatricesEqual(then, now)
        ? placed
        : { transform: multiply(multiply(invert(now), then), placed.transform) }
    }
    writeLayerFields(ed, moved, move, starts)
  })
}

const transformsAtStart = new WeakMap<ReadonlyMap<string, NodeRecord>, TransformOf>()

/**
 * Returns the transforms that the layers' parents had when the drag began. They are stored because a group moves when
 * the spacing of its children changes.
 */
function parentTransformsAtStart(
  ed: EditorController,
  nodesAtStart: ReadonlyMap<string, NodeRecord>,
): TransformOf {
  let spaceOf = transformsAtStart.get(nodesAtStart)
  if (!spaceOf) {
    spaceOf = createParentTransformLookup(ed)
    for (const start of nodesAtStart.values()) spaceOf(start)
    transformsAtStart.set(nodesAtStart, spaceOf)
  }
  return spaceOf
}

export const canResizeToFit = (node: NodeRecord) =>
  isDesign(node) && !isInstance(node) && !isAutoLayoutMode(node.stackMode)

/** Resizes frames to fit their visible children, which stay in place on the page. */
export function resizeFramesToFit(ed: EditorController, frameIds: readonly string[]): void {
  ed.batch('Resize to fit', () => {
    for (const frame of readLayers(ed, frameIds).filter(canResizeToFit)) {
      const children = readLayers(ed, childIds(ed, frame.guid))
      const box = unionBoxes(
        children
          .filter((child) => child.visible !== false)
          .map((child) => boundsOfLayer(child.transform ?? IDENTITY_MATRIX, child.size ?? NO_SIZE)),
      )
      if (!box || box.width <= 0 || box.height <= 0) continue
      const around = parentLayerOf(ed, frame)
      const moved = multiply(frame.transform ?? IDENTITY_MATRIX, {
        ...IDENTITY_MATRIX,
        m02: box.x,
        m12: box.y,
      })
      // the children are moved separately below, so they must not react to the frame's new size with their constraints
      ed.engine.setProps(
        [frame.guid],
        {
          ...fixedSizingIfFilling(frame, around, 'x'),
          ...fixedSizingIfFilling(frame, around, 'y'),
          transform: moved,
          size: { x: box.width, y: box.height },
        },
        { keepChildren: true },
      )
      for (const { guid, transform = IDENTITY_MATRIX } of children)
        ed.engine.setProps([guid], {
          transform: { ...transform, m02: transform.m02 - box.x, m12: transform.m12 - box.y },
        })
    }
  })
}
