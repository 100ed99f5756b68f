import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../../../shared/document/layer-kinds.ts'
import {
  type Axis,
  isInFlow,
  type Sizing,
  sizingChanges,
  sizingOf,
} from '../../../../shared/geometry/sizing.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Fields } from '../handlers.ts'
import { isInsideInstance } from '../sections.ts'

/** Smallest width or height that a layer can be resized to, in px. A size of 0 couldn't be scaled up again. */
const MIN_SIZE = 0.01

export const canHug = (node: NodeRecord): boolean => node.type === 'TEXT' || isAutoLayoutMode(node.stackMode)
export const canFill = (node: NodeRecord, parent: NodeRecord | null): boolean => isInFlow(node, parent)

/**
 * Whether the size of a layer can be set. Inside an instance the main component determines it, except for nested
 * instances and for layers that an auto layout positions.
 */
export const canSetSize = (node: NodeRecord, parent: NodeRecord | null): boolean =>
  !isInsideInstance(node) || node.type === 'INSTANCE' || (isInFlow(node, parent) && !isSizedByContent(node))

export const hasSizingMenu = (
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
): boolean => nodes.some((node, at) => canHug(node) || canFill(node, parents[at] ?? null))

export interface SizeLabels {
  row: string
  x: string
  y: string
}

/** Returns the labels of the size fields in English. */
export function sizeFieldLabels(
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
): SizeLabels {
  const follows = (node: NodeRecord, at: number) =>
    sizingOf(node, parents[at], 'x') !== 'FIXED' || sizingOf(node, parents[at], 'y') !== 'FIXED'
  return hasSizingMenu(nodes, parents) && nodes.some(follows)
    ? { row: 'Resizing', x: 'Horizontal resizing', y: 'Vertical resizing' }
    : { row: 'Dimensions', x: 'Width', y: 'Height' }
}

const UNDO_LABELS: Record<Sizing, Record<Axis, string>> = {
  FIXED: { x: 'Fixed width', y: 'Fixed height' },
  HUG: { x: 'Hug contents', y: 'Hug contents' },
  FILL: { x: 'Fill container', y: 'Fill container' },
}

export function applySizing(
  ed: EditorController,
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
  axis: Axis,
  newSizing: Sizing,
): void {
  ed.batch(UNDO_LABELS[newSizing][axis], () => {
    for (const [at, node] of nodes.entries()) {
      const parent = parents[at] ?? null
      const changes = sizingChanges(node, parent, axis, newSizing)
      if (parent && changes.parent) ed.engine.setProps([parent.guid], changes.parent)
      if (Object.keys(changes.node).length > 0) ed.engine.setProps([node.guid], changes.node)
    }
  })
}

type Size = { x: number; y: number }

function sizeAfterResize(node: NodeRecord, axis: Axis, newLength: number, startNode: NodeRecord): Size {
  const now = node.size ?? { x: 0, y: 0 }
  const from = startNode.size ?? now
  const other = axis === 'x' ? 'y' : 'x'
  const locked = node.proportionsConstrained === true && from.x > 0 && from.y > 0
  const atLeast = (side: number) => Math.max(MIN_SIZE, side)
  return {
    ...now,
    [axis]: atLeast(newLength),
    ...(locked && { [other]: atLeast((newLength * from[other]) / from[axis]) }),
  }
}

/**
 * Returns the fields to write when the user sets a layer's width or height. If the layer hugged its contents or filled
 * its container on this axis, its size becomes fixed. If the proportions are locked, those of `startNode` are kept.
 * Groups are resized immediately by a command instead, and null is returned. The function must therefore be called
 * inside an edit.
 */
export function resizeGroupOrGetFields(
  ed: EditorController,
  node: NodeRecord,
  parent: NodeRecord | null,
  axis: Axis,
  newLength: number,
  startNode = node,
): Fields | null {
  // a line has a length but no height
  if (node.type === 'LINE' && axis === 'y') return null
  const size = sizeAfterResize(node, axis, newLength, startNode)
  const isLocked = node.proportionsConstrained === true
  if (isSizedByContent(node)) {
    const sides = { x: { width: size.x }, y: { height: size.y } }
    const asked = isLocked ? { ...sides.x, ...sides.y } : sides[axis]
    ed.engine.command('RESIZE_GROUPS', { refs: [node.guid], ...asked })
    return null
  }
  let fixed: Fields = {}
  for (const side of ['x', 'y'] as const) {
    const sizing = sizingOf(node, parent, side)
    // With locked proportions, the other side has to become fixed too. Otherwise the layout would recompute it, and
    // this would change the side that the user has just set.
    const isBound = isLocked && (sizing === 'FILL' || axis === 'y')
    if (sizing !== 'FIXED' && (side === axis || isBound))
      fixed = { ...fixed, ...sizingChanges({ ...node, ...fixed } as NodeRecord, parent, side, 'FIXED').node }
  }
  return { ...fixed, size }
}

/**
 * Scales a layer to a typed size, as the Scale tool does: texts, strokes and gaps are scaled too. Returns null because
 * the caller has no fields to write.
 */
export function scaleLayerTo(ed: EditorController, node: NodeRecord, axis: Axis, newLength: number): null {
  const now = node.size?.[axis]
  if (now)
    ed.engine.command('SCALE_LAYERS', { refs: [node.guid], factor: Math.max(MIN_SIZE, newLength) / now })
  return null
}

export function resizeLayer(
  ed: EditorController,
  node: NodeRecord,
  parent: NodeRecord | null,
  axis: Axis,
  newLength: number,
): void {
  const fields = resizeGroupOrGetFields(ed, node, parent, axis, newLength)
  if (fields) ed.engine.setProps([node.guid], fields)
}

// ---------------------------------------------------------------- limits

export const sizeLimitOf = (node: NodeRecord, which: 'min' | 'max', axis: Axis): number | null =>
  (which === 'min' ? node.minSize : node.maxSize)?.value?.[axis] || null

export const hasSizeLimits = (node: NodeRecord, axis: Axis): boolean =>
  sizeLimitOf(node, 'min', axis) !== null || sizeLimitOf(node, 'max', axis) !== null

/** Returns the fields that remove the min and max size on an axis. 0 means no limit. */
export const fieldsWithoutLimits = (node: NodeRecord, axis: Axis): Partial<NodeRecord> => ({
  ...(node.minSize?.value && { minSize: { value: { ...node.minSize.value, [axis]: 0 } } }),
  ...(node.maxSize?.value && { maxSize: { value: { ...node.maxSize.value, [axis]: 0 } } }),
})
