import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFlow, isSizedByContent } from '../../../../shared/document/kinds.ts'
import {
  apply,
  IDENTITY,
  invert,
  type Matrix,
  multiply,
  placedBox,
  scaling,
  straightened,
  translation,
} from '../../../../shared/geometry/matrix.ts'
import {
  type Axis,
  isInFlow,
  type Sizing,
  sizingChanges,
  sizingOf,
} from '../../../../shared/geometry/sizing.ts'
import { fitSpans } from '../../../../shared/geometry/spans.ts'
import type { EditorController } from '../../controller/controller.ts'
import { worldTransform } from '../../controller/geometry.ts'
import type { Fields } from '../handlers.ts'
import { withoutGroups } from '../hooks.ts'
import { isInstanceLayer } from '../sections.ts'

/** How the panel gives layers a size. */

const SMALLEST = 0.01

export const canHug = (node: NodeRecord): boolean => node.type === 'TEXT' || isFlow(node.stackMode)
export const canFill = (node: NodeRecord, parent: NodeRecord | null): boolean => isInFlow(node, parent)

/** In an instance it's the component that says how large a layer is, unless a layout or another component does. */
export const ownsSize = (node: NodeRecord, parent: NodeRecord | null): boolean =>
  !isInstanceLayer(node) || node.type === 'INSTANCE' || isInFlow(node, parent)

export const hasSizingMenu = (
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
): boolean => nodes.some((node, at) => canHug(node) || canFill(node, parents[at] ?? null))

export interface SizeLabels {
  row: string
  x: string
  y: string
}

/** Texts for `t`. */
export function sizeLabels(
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
): SizeLabels {
  const follows = (node: NodeRecord, at: number) =>
    sizingOf(node, parents[at], 'x') !== 'FIXED' || sizingOf(node, parents[at], 'y') !== 'FIXED'
  return hasSizingMenu(nodes, parents) && nodes.some(follows)
    ? { row: 'Resizing', x: 'Horizontal resizing', y: 'Vertical resizing' }
    : { row: 'Dimensions', x: 'Width', y: 'Height' }
}

const STEP: Record<Sizing, Record<Axis, string>> = {
  FIXED: { x: 'Fixed width', y: 'Fixed height' },
  HUG: { x: 'Hug contents', y: 'Hug contents' },
  FILL: { x: 'Fill container', y: 'Fill container' },
}

export function applySizing(
  ed: EditorController,
  nodes: readonly NodeRecord[],
  parents: readonly (NodeRecord | null)[],
  axis: Axis,
  mode: Sizing,
): void {
  ed.batch(STEP[mode][axis], () => {
    for (const [at, node] of nodes.entries()) {
      const parent = parents[at] ?? null
      const changes = sizingChanges(node, parent, axis, mode)
      if (parent && changes.parent) ed.engine.setProps([parent.guid], changes.parent)
      if (Object.keys(changes.node).length > 0) ed.engine.setProps([node.guid], changes.node)
    }
  })
}

type Size = { x: number; y: number }

function resized(node: NodeRecord, axis: Axis, value: number, start: NodeRecord): Size {
  const now = node.size ?? { x: 0, y: 0 }
  const from = start.size ?? now
  const other = axis === 'x' ? 'y' : 'x'
  const locked = node.proportionsConstrained === true && from.x > 0 && from.y > 0
  const atLeast = (side: number) => Math.max(SMALLEST, side)
  return {
    ...now,
    [axis]: atLeast(value),
    ...(locked && { [other]: atLeast((value * from[other]) / from[axis]) }),
  }
}

/**
 * What a typed size writes; what took its size from elsewhere has its own from now on. Groups are scaled at once,
 * inside the caller's edit, and get no fields. `start`: the layer whose proportions are kept.
 */
export function sizeFields(
  ed: EditorController,
  node: NodeRecord,
  parent: NodeRecord | null,
  axis: Axis,
  value: number,
  start = node,
): Fields | null {
  // a line is as long as it is wide
  if (node.type === 'LINE' && axis === 'y') return null
  const size = resized(node, axis, value, start)
  if (isSizedByContent(node)) {
    scaleGroupTo(ed, node, size)
    return null
  }
  const fixed =
    sizingOf(node, parent, axis) === 'FIXED' ? {} : sizingChanges(node, parent, axis, 'FIXED').node
  return { ...fixed, size }
}

export function resizeOne(
  ed: EditorController,
  node: NodeRecord,
  parent: NodeRecord | null,
  axis: Axis,
  value: number,
): void {
  const fields = sizeFields(ed, node, parent, axis, value)
  if (fields) ed.engine.setProps([node.guid], fields)
}

const linear = (m: Matrix): Matrix => ({ ...m, m02: 0, m12: 0 })

/** How a group's own space is scaled to make the group as large as asked, whatever turned layers take of it. */
function scaleTo(ed: EditorController, leaves: readonly NodeRecord[], world: Matrix, now: Size, size: Size) {
  const [x, y] = [size.x / now.x, size.y / now.y]
  if (Math.abs(x - y) < 1e-9) return scaling(x, y)
  const back = invert(world)
  const boxes = leaves.map((leaf) => {
    const at = multiply(back, worldTransform(ed, leaf))
    const aslant = Math.min(Math.hypot(at.m00, at.m11), Math.hypot(at.m01, at.m10)) > 1e-6
    return { ...placedBox(at, leaf.size ?? { x: 0, y: 0 }), turned: aslant && leaf.type !== 'LINE' }
  })
  const across = fitSpans(
    boxes.map(({ x, width, turned }) => ({ from: x, to: x + width, turned })),
    size.x,
  )
  const down = fitSpans(
    boxes.map(({ y, height, turned }) => ({ from: y, to: y + height, turned })),
    size.y,
  )
  return multiply(translation(across.shift, down.shift), scaling(across.by, down.by))
}

/**
 * Scales the layers of a group along its own axes, inside the caller's edit. The scale goes into their sizes, so
 * strokes and corners stay as they are; lines go from end to end, other layers turned against the group only move.
 */
function scaleGroupTo(ed: EditorController, group: NodeRecord, size: Size): void {
  const now = group.size ?? { x: 0, y: 0 }
  if (!(now.x > 0 && now.y > 0)) return
  const world = worldTransform(ed, group)
  const leaves = withoutGroups(ed, [group], isSizedByContent)
  const scale = multiply(multiply(world, scaleTo(ed, leaves, world, now, size)), invert(world))
  const writes = leaves.map((leaf) => {
    const at = worldTransform(ed, leaf)
    // from the page to the leaf's parent: the leaf's own transform after its place on the page
    const toParent = multiply(leaf.transform ?? IDENTITY, invert(at))
    const extent = leaf.size ?? { x: 0, y: 0 }
    const next = multiply(scale, at)
    if (leaf.type === 'LINE') {
      const { length, transform } = straightened(next, extent.x)
      return {
        guid: leaf.guid,
        fields: { size: { x: length, y: 0 }, transform: multiply(toParent, transform) },
      }
    }
    const change = linear(multiply(invert(at), next))
    if (Math.abs(change.m01) < 1e-6 && Math.abs(change.m10) < 1e-6) {
      const [x, y] = [Math.abs(change.m00) || 1, Math.abs(change.m11) || 1]
      return {
        guid: leaf.guid,
        fields: {
          size: { x: extent.x * x, y: extent.y * y },
          transform: multiply(toParent, multiply(next, scaling(1 / x, 1 / y))),
        },
      }
    }
    const centre = apply(at, extent.x / 2, extent.y / 2)
    const to = apply(scale, centre.x, centre.y)
    const moved = { ...at, m02: at.m02 + to.x - centre.x, m12: at.m12 + to.y - centre.y }
    return { guid: leaf.guid, fields: { transform: multiply(toParent, moved) } }
  })
  ed.engine.setEach(writes.map(({ guid, fields }) => ({ refs: [guid], fields })))
}

// ---------------------------------------------------------------- limits

export const limitOf = (node: NodeRecord, which: 'min' | 'max', axis: Axis): number | null =>
  (which === 'min' ? node.minSize : node.maxSize)?.value?.[axis] || null

export const hasLimits = (node: NodeRecord, axis: Axis): boolean =>
  limitOf(node, 'min', axis) !== null || limitOf(node, 'max', axis) !== null

/** Zero stands for no limit. */
export const withoutLimits = (node: NodeRecord, axis: Axis): Partial<NodeRecord> => ({
  ...(node.minSize?.value && { minSize: { value: { ...node.minSize.value, [axis]: 0 } } }),
  ...(node.maxSize?.value && { maxSize: { value: { ...node.maxSize.value, [axis]: 0 } } }),
})
