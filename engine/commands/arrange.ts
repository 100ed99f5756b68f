import { flag, number, optional } from '../../src/shared/calls/arguments.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import { groupIntoLanes, type Lane } from '../../src/shared/geometry/lanes.ts'
import {
  boundsOfLayer,
  extendBox,
  IDENTITY_MATRIX,
  invert,
  isDegenerate,
  type Matrix,
  multiply,
  transformPoint,
  translateMatrix,
} from '../../src/shared/geometry/matrix.ts'
import { pathBounds, transformPath } from '../../src/shared/look/path-data.ts'
import { maxOf, minOf } from '../../src/shared/min-max.ts'
import {
  groupByParent,
  isLibraryCopy,
  isPositionedByComponent,
  transformInParent,
} from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { type Command, hooks } from '../hooks.ts'
import { canStoreScaled, captureRecords, resizeGroup, scaleLayer } from '../input/scale.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Vector } from '../layer.ts'
import { moveInAutoLayout } from '../layout/arrow-keys.ts'
import { isVisibleInFlow } from '../layout/edit-in-layout.ts'
import { isPositionedByAutoLayout } from '../layout/position-fields.ts'
import { setKit } from '../look/kit.ts'
import { outlineOf } from '../look/outline.ts'
import { defineLayerCommand } from './command.ts'

/** Returns the layers that a command may move. Leaves out layers inside instances and in copies of library assets. */
export function movableLayers(engine: EngineInstance, layerIds: readonly string[]): DocNode[] {
  return engine
    .layers(layerIds)
    .filter(
      (layer) => !isPositionedByComponent(layer) && layer.node.type !== 'CANVAS' && !isLibraryCopy(layer),
    ) as DocNode[]
}

export function requireMovableLayers(engine: EngineInstance, layerIds: readonly string[]): DocNode[] {
  const nodes = movableLayers(engine, layerIds)
  if (!nodes.length) engine.refuse({ code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' })
  return nodes
}

/**
 * Returns the axes along which layers are aligned. If all layers are in the same rotated or skewed frame, these are the
 * directions of the frame's sides, and "left" means the side that the user sees on the left. Otherwise, returns the
 * identity matrix.
 */
function sharedParentAxes(engine: EngineInstance, nodes: readonly DocNode[]): Matrix {
  const { parent } = nodes[0]!
  if (!parent || parent.type === 'CANVAS' || nodes.some((node) => node.parent !== parent))
    return IDENTITY_MATRIX
  const { m00, m01, m10, m11 } = engine.doc.pageMatrix(parent)
  const [along, down] = [unitVector(m00, m10), unitVector(m01, m11)]
  const [x, y] = Math.abs(along.x) > Math.abs(along.y) ? [along, down] : [down, along]
  const [right, below] = [x.x < 0 ? -1 : 1, y.y < 0 ? -1 : 1]
  const lean = { m00: x.x * right, m10: x.y * right, m01: y.x * below, m11: y.y * below, m02: 0, m12: 0 }
  const isUpright = Math.abs(lean.m10) < 1e-6 && Math.abs(lean.m01) < 1e-6
  return isUpright || isDegenerate(lean) ? IDENTITY_MATRIX : lean
}

function unitVector(x: number, y: number): Vector {
  const length = Math.hypot(x, y) || 1
  return { x: x / length, y: y / length }
}

/**
 * Moves a layer by a distance on the page, or along the directions in `axes`. Layers positioned by auto layout
 * stay.
 */
function translateOnPage(
  engine: EngineInstance,
  node: DocNode,
  dx: number,
  dy: number,
  axes = IDENTITY_MATRIX,
) {
  if ((!dx && !dy) || isPositionedByAutoLayout(node)) return
  const onPage = transformPoint(axes, dx, dy)
  const parent = node.parent!
  // if an animation scales the parent to zero, page distances can't be converted to the parent's coordinates, so the
  // distance is used as it is
  const space = parent.type === 'CANVAS' ? IDENTITY_MATRIX : invert(engine.doc.pageMatrix(parent))
  const by = transformPoint({ ...space, m02: 0, m12: 0 }, onPage.x, onPage.y)
  engine.steps.write!.setVisibleFields(node, { transform: translateMatrix(node.laid.transform, by.x, by.y) })
}

/**
 * Returns the visible box of a layer, measured along the directions in `axes`. For a boolean operation, that is
 * the box of the resulting shape.
 */
function boundsAlongAxes(engine: EngineInstance, node: DocNode, axes: Matrix): Box {
  const place = multiply(invert(axes), engine.doc.pageMatrix(node))
  if (node.type === 'BOOLEAN_OPERATION' && engine.kit) {
    setKit(engine.kit)
    const b = pathBounds(transformPath(outlineOf(node).fill, place))
    if (b) return { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 }
  }
  return boundsOfLayer(place, node.laid.size)
}

/**
 * Creates an alignment command. `fraction` is 0 for the left or upper edge, 0.5 for the centre, and 1 for the right or
 * lower edge.
 */
function createAlignCommand(axis: 'x' | 'y', fraction: number): Command {
  const side = axis === 'x' ? 'width' : 'height'
  return defineLayerCommand(
    'Align',
    { toParent: optional(flag('to the parent frame, also several layers')) },
    (it, { toParent }, refs) => {
      const nodes = requireMovableLayers(it, refs)
      const together = nodes.length > 1 && !toParent
      const common = together ? sharedParentAxes(it, nodes) : IDENTITY_MATRIX
      const target = together
        ? nodes.map((node) => boundsAlongAxes(it, node, common)).reduce(extendBox)
        : null
      // auto layout determines the position of a child along the layout's direction; across this direction, each child
      // can be aligned separately
      const isAcross = ({ parent }: DocNode) => (parent!.get('stackMode') === 'VERTICAL' ? 'x' : 'y') === axis
      const alignable = nodes.filter((node) =>
        isPositionedByAutoLayout(node) ? isAcross(node) : target || node.parent!.type !== 'CANVAS',
      )
      if (!alignable.length) it.refuse({ code: 'nothing-to-apply' })
      for (const node of alignable) {
        if (isPositionedByAutoLayout(node)) {
          it.steps.write!.set(node, {
            stackChildAlignSelf: fraction === 0 ? 'MIN' : fraction === 1 ? 'MAX' : 'CENTER',
          })
          continue
        }
        const lean = target ? common : sharedParentAxes(it, [node])
        const frame = target ?? boundsAlongAxes(it, node.parent!, lean)
        const box = boundsAlongAxes(it, node, lean)
        const by = frame[axis] + (frame[side] - box[side]) * fraction - box[axis]
        translateOnPage(it, node, axis === 'x' ? by : 0, axis === 'y' ? by : 0, lean)
      }
    },
  )
}

interface LayerWithBox {
  node: DocNode
  box: Box
  lean: Matrix
}

function requireLayersSortedAlong(
  engine: EngineInstance,
  layerIds: readonly string[],
  axis: 'x' | 'y',
  minCount: number,
): LayerWithBox[] {
  const nodes = requireMovableLayers(engine, layerIds)
  if (nodes.length < minCount || nodes.every(isPositionedByAutoLayout))
    engine.refuse({ code: 'nothing-to-apply' })
  const lean = sharedParentAxes(engine, nodes)
  const placed = nodes.map((node) => ({ node, lean, box: boundsAlongAxes(engine, node, lean) }))
  return placed.sort((a, b) => a.box[axis] - b.box[axis])
}

/** Moves lanes (groups of overlapping layers, such as the columns of a grid) to their new start positions. */
function moveLanesTo(
  engine: EngineInstance,
  axis: 'x' | 'y',
  lanes: readonly Lane<LayerWithBox>[],
  starts: number[],
) {
  for (const [i, { start, items }] of lanes.entries()) {
    const by = starts[i]! - start
    for (const { node, lean } of items)
      translateOnPage(engine, node, axis === 'x' ? by : 0, axis === 'y' ? by : 0, lean)
  }
}

/**
 * Creates a command that distributes layers: with equal gaps between them if `anchorFraction` is null, otherwise with
 * equal distances between the same point of each layer (0 start, 0.5 centre, 1 end).
 */
function createDistributeCommand(axis: 'x' | 'y', anchorFraction: number | null): Command {
  return defineLayerCommand('Distribute', {}, (it, _args, refs) => {
    const lanes = groupIntoLanes(requireLayersSortedAlong(it, refs, axis, 3), axis)
    const [first, last] = [lanes[0]!, lanes.at(-1)!]
    const steps = lanes.length - 1
    if (!steps) return
    if (anchorFraction === null) {
      const sum = lanes.reduce((total, { start, end }) => total + end - start, 0)
      const gap = (last.end - first.start - sum) / steps
      let at = first.start
      const starts = lanes.map(({ start, end }) => {
        const own = at
        at += end - start + gap
        return own
      })
      return moveLanesTo(it, axis, lanes, starts)
    }
    const place = ({ start, end }: Lane<LayerWithBox>) => start + (end - start) * anchorFraction
    const step = (place(last) - place(first)) / steps
    const starts = lanes.map((lane, i) => lane.start + place(first) + step * i - place(lane))
    moveLanesTo(it, axis, lanes, starts)
  })
}

function createPackCommand(axis: 'x' | 'y'): Command {
  const side = axis === 'x' ? 'width' : 'height'
  return defineLayerCommand('Pack', {}, (it, _args, refs) => {
    const placed = requireLayersSortedAlong(it, refs, axis, 2)
    let at = placed[0]!.box[axis]
    for (const { node, box, lean } of placed) {
      const by = at - box[axis]
      translateOnPage(it, node, axis === 'x' ? by : 0, axis === 'y' ? by : 0, lean)
      at += box[side]
    }
  })
}

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0

/**
 * Arranges layers in rows with even gaps. Which layers form a row follows from their current positions, and the gaps
 * are the median of the existing ones.
 */
function tidyUp(engine: EngineInstance, _args: unknown, layerIds: readonly string[]) {
  const placed = requireLayersSortedAlong(engine, layerIds, 'y', 2)
  const rows: LayerWithBox[][] = []
  let low = Number.NEGATIVE_INFINITY
  for (const each of placed) {
    const { y, height } = each.box
    const joins = y + height / 2 < low
    if (joins) rows.at(-1)!.push(each)
    else rows.push([each])
    low = joins ? Math.max(low, y + height) : y + height
  }
  const left = minOf(placed.map(({ box }) => box.x))
  const gapsX: number[] = []
  const gapsY: number[] = []
  for (const [i, row] of rows.entries()) {
    row.sort((a, b) => a.box.x - b.box.x)
    for (let k = 1; k < row.length; k++) gapsX.push(row[k]!.box.x - row[k - 1]!.box.x - row[k - 1]!.box.width)
    if (i) gapsY.push(top(row) - bottom(rows[i - 1]!))
  }
  const gapX = Math.max(0, Math.round(median(gapsX)))
  const gapY = Math.max(0, Math.round(median(gapsY)))
  let y = top(rows[0]!)
  for (const row of rows) {
    const height = maxOf(row.map((each) => each.box.height))
    const share = bestRowAlignment(row)
    let x = left
    for (const { node, box, lean } of row) {
      translateOnPage(engine, node, x - box.x, y + (height - box.height) * share - box.y, lean)
      x += box.width + gapX
    }
    y += height + gapY
  }
}

/**
 * Returns how the layers of a row should be aligned, which is how they are most closely aligned already: 0 for their
 * tops, 0.5 for their centres, 1 for their bottoms.
 */
function bestRowAlignment(row: readonly LayerWithBox[]): number {
  const off = (share: number) => {
    const ends = row.map(({ box }) => box.y + box.height * share)
    return maxOf(ends) - minOf(ends)
  }
  return [0, 1, 0.5].reduce((best, share) => (off(share) < off(best) - 0.5 ? share : best))
}
const top = (row: LayerWithBox[]) => minOf(row.map(({ box }) => box.y))
const bottom = (row: LayerWithBox[]) => maxOf(row.map(({ box }) => box.y + box.height))

function createFlipCommand(axis: 'x' | 'y'): Command {
  return defineLayerCommand('Flip', {}, (it, _args, refs) => {
    for (const nodes of groupByParent(requireMovableLayers(it, refs)).values()) {
      const lean = sharedParentAxes(it, nodes)
      const straight = invert(lean)
      const placeOf = (node: DocNode) => multiply(straight, it.doc.pageMatrix(node))
      const boxes = nodes.map((node) => boundsOfLayer(placeOf(node), node.laid.size))
      const { x, y, width, height } = boxes.reduce(extendBox)
      const mirror =
        axis === 'x'
          ? { m00: -1, m01: 0, m02: 2 * x + width, m10: 0, m11: 1, m12: 0 }
          : { m00: 1, m01: 0, m02: 0, m10: 0, m11: -1, m12: 2 * y + height }
      for (const node of nodes) {
        const onPage = multiply(lean, multiply(mirror, placeOf(node)))
        const parent = node.parent!
        const transform = transformInParent(parent, onPage)
        it.steps.write!.set(node, { transform })
      }
    }
  })
}

/**
 * Creates a command that moves layers forward or backward among their siblings: one position, or all the way (`toEnd`).
 * Selected siblings keep their order.
 */
function createReorderCommand(forward: boolean, toEnd: boolean): Command {
  return defineLayerCommand('Reorder', {}, (it, _args, refs) => {
    const write = it.steps.write!
    for (const [parent, set] of groupByParent(requireMovableLayers(it, refs))) {
      const chosen = new Set(set)
      const order = [...parent.nodes]
      const moving = order.filter((node) => chosen.has(node))
      if (toEnd) {
        const rest = order.filter((node) => !chosen.has(node))
        const wanted = forward ? [...rest, ...moving] : [...moving, ...rest]
        if (order.every((node, i) => wanted[i] === node)) continue
        write.moveNodes(moving, parent, forward ? rest.length : 0)
        continue
      }
      const stepped = new Set<DocNode>()
      const step = forward ? 1 : -1
      for (let at = forward ? order.length - 1 : 0; order[at]; at -= step) {
        const [node, next] = [order[at]!, order[at + step]]
        if (!chosen.has(node) || !next || chosen.has(next)) continue
        order[at] = next
        order[at + step] = node
        stepped.add(node)
      }
      write.reorderChildren(parent, order, stepped)
    }
  })
}

function createToggleCommand(field: 'locked' | 'visible'): Command {
  const usual = field === 'visible'
  const run = (it: EngineInstance, _args: unknown, refs: readonly string[]) => {
    const layers = it.layers(refs)
    if (!layers.length) it.refuse({ code: 'nothing-selected' })
    const to = !layers[0]!.get(field)
    const write = it.steps.write!
    if (it.steps.open === 'call')
      write.label = field === 'locked' ? (to ? 'Lock' : 'Unlock') : to ? 'Show' : 'Hide'
    // remove the field if it has its default value, except inside an instance, where the component's value would then
    // apply
    for (const layer of layers)
      write.setVisibleFields(layer, {
        [field]: to === usual && !isPositionedByComponent(layer) ? undefined : to,
      })
  }
  return {
    ...defineLayerCommand(field === 'locked' ? 'Lock' : 'Hide', {}, run),
    checked: (it, refs) => it.doc.layer(refs[0] ?? '')?.get(field) === !usual,
  }
}

const NUDGE_ARGS = {
  dx: optional(number('px')),
  dy: optional(number('px')),
  resize: optional(flag('grow instead')),
}

/**
 * Commands that move layers relative to where the user sees them. If a layer is animated, they change its keyframes.
 */
const POSITION_COMMANDS: Record<string, Command> = {
  ALIGN_LEFT: createAlignCommand('x', 0),
  ALIGN_HORIZONTAL_CENTER: createAlignCommand('x', 0.5),
  ALIGN_RIGHT: createAlignCommand('x', 1),
  ALIGN_TOP: createAlignCommand('y', 0),
  ALIGN_VERTICAL_CENTER: createAlignCommand('y', 0.5),
  ALIGN_BOTTOM: createAlignCommand('y', 1),
  DISTRIBUTE_HORIZONTAL: createDistributeCommand('x', null),
  DISTRIBUTE_VERTICAL: createDistributeCommand('y', null),
  DISTRIBUTE_LEFT: createDistributeCommand('x', 0),
  DISTRIBUTE_HORIZONTAL_CENTERS: createDistributeCommand('x', 0.5),
  DISTRIBUTE_RIGHT: createDistributeCommand('x', 1),
  DISTRIBUTE_TOP: createDistributeCommand('y', 0),
  DISTRIBUTE_VERTICAL_CENTERS: createDistributeCommand('y', 0.5),
  DISTRIBUTE_BOTTOM: createDistributeCommand('y', 1),
  PACK_HORIZONTAL: createPackCommand('x'),
  PACK_VERTICAL: createPackCommand('y'),
  TIDY_UP: defineLayerCommand('Tidy up', {}, tidyUp),
  NUDGE: defineLayerCommand('Move', NUDGE_ARGS, (it, { dx = 0, dy = 0, resize }, refs) => {
    const flowing = new Map<DocNode, DocNode[]>()
    for (const node of requireMovableLayers(it, refs)) {
      if (node.get('locked')) continue
      const parent = node.parent!
      if (resize) {
        const { x, y } = node.size
        const size = { x: Math.max(1, x + dx), y: y === 0 ? 0 : Math.max(1, y + dy) }
        it.steps.write!.setVisibleFields(node, hooks.resizeFields(node, size, { x: dx !== 0, y: dy !== 0 }))
      } else if (!isAutoLayoutMode(parent.get('stackMode')) || !isVisibleInFlow(node))
        translateOnPage(it, node, dx, dy)
      else if (flowing.has(parent)) flowing.get(parent)!.push(node)
      else flowing.set(parent, [node])
    }
    for (const [parent, nodes] of flowing)
      moveInAutoLayout(it.steps.write!, parent, nodes, Math.sign(dx), Math.sign(dy))
  }),
}

export const arrangeCommands: Record<string, Command> = {
  ...Object.fromEntries(
    Object.entries(POSITION_COMMANDS).map(([name, one]) => [name, { ...one, shown: true }]),
  ),
  ROUND_TO_PIXEL: defineLayerCommand('Round to pixel', {}, (it, _args, refs) => {
    for (const node of requireMovableLayers(it, refs)) {
      const { transform, size } = node
      const place = { ...transform, m02: Math.round(transform.m02), m12: Math.round(transform.m12) }
      const [x, y] = [size.x, size.y].map((side) => Math.max(side && 1, Math.round(side))) as [number, number]
      // write the size only if it changes, because an instance with a stored size no longer follows its component's
      // size
      const isWhole = x === size.x && y === size.y
      it.steps.write!.set(node, { transform: place, ...(!isWhole && { size: { x, y } }) })
    }
  }),
  SCALE_LAYERS: defineLayerCommand(
    'Scale',
    { factor: number('sizes, strokes, radii, type, effects and gaps, also of what lies in them') },
    (it, { factor }, refs) => {
      if (!(factor > 0)) it.refuse({ code: 'nothing-to-apply' })
      const scaled = requireMovableLayers(it, refs).map((node) => ({ node, start: captureRecords(node) }))
      if (scaled.some(({ start }) => !canStoreScaled(start, factor)))
        it.refuse({ code: 'wrong-arguments', name: 'factor' })
      for (const { node, start } of scaled) scaleLayer(it.steps.write!, node, start, factor)
    },
  ),
  RESIZE_GROUPS: defineLayerCommand(
    'Resize',
    { width: optional(number()), height: optional(number()) },
    (it, { width, height }, refs) => {
      const write = it.steps.write!
      for (const group of requireMovableLayers(it, refs).filter(isSizedByContent)) {
        const size = { x: width ?? group.size.x, y: height ?? group.size.y }
        const pulled = { x: width === undefined ? 0 : 1, y: height === undefined ? 0 : 1 }
        resizeGroup(write, group, captureRecords(group), size, pulled)
        // a group that filled its parent's auto layout gets a fixed size
        write.set(group, hooks.resizeFields(group, size, { x: pulled.x === 1, y: pulled.y === 1 }), true)
      }
    },
  ),
  FLIP_HORIZONTAL: createFlipCommand('x'),
  FLIP_VERTICAL: createFlipCommand('y'),
  BRING_FORWARD: createReorderCommand(true, false),
  SEND_BACKWARD: createReorderCommand(false, false),
  BRING_TO_FRONT: createReorderCommand(true, true),
  SEND_TO_BACK: createReorderCommand(false, true),
  TOGGLE_LOCK: createToggleCommand('locked'),
  TOGGLE_VISIBLE: createToggleCommand('visible'),
}
