import { type ArgumentValues, flag, layerRefs, optional } from '../../src/shared/calls/arguments.ts'
import {
  canContainDesigns,
  isAutoLayoutMode,
  isGroup,
  isInstance,
  isInstantiable,
} from '../../src/shared/document/layer-kinds.ts'
import {
  areMatricesEqual,
  extendBox,
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  roundRotation,
  translateMatrix,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import {
  boundingBoxOnPage,
  groupByParent,
  isPositionedByComponent,
  removeEmptyParentGroups,
  transformInParent,
  withoutDescendants,
} from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { type Command, hooks } from '../hooks.ts'
import { scrollIntoView } from '../input/camera.ts'
import { copyInFrontOfOriginals, hasOwnName, latestCopies, nameOfCopy } from '../input/latest-copies.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, NodeChange } from '../layer.ts'
import { removeSelectedTracks } from '../layout/grid-track-labels.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import {
  clearFlowFields,
  commonConstraintsOf,
  filledSidesOf,
  filledSidesThatHug,
  fixSideLengths,
  makeFrameFillSides,
  positionFieldsAfterUngrouping,
  removeAutoLayout,
} from '../layout/position-fields.ts'
import { sortByPaintOrder } from '../scene/page-scenes.ts'
import type { Write } from '../steps/write.ts'
import { movableLayers, requireMovableLayers } from './arrange.ts'
import { defineCommand, defineLayerCommand } from './command.ts'
import { SECTION_FILL } from './default-appearance.ts'
import { nextLayerName } from './free-name.ts'
import { arrangesChildrenFreely, growToContain, offsetToFreeSpace } from './free-space.ts'
import { deleteSelectedMeasurement } from './measurements.ts'
import { insertPositionInFront } from './place-in-front.ts'
import { changePrototypeLink } from './prototype-links.ts'
import { removeGuide } from './view.ts'

/** Moves layers into a new container, which is inserted in front of them. Their positions on the page stay the same. */
export function wrapInContainer(
  engine: EngineInstance,
  layers: readonly DocNode[],
  fields: Partial<NodeChange>,
  padding = 0,
): DocNode {
  const write = engine.steps.write!
  const nodes = sortByPaintOrder(engine, withoutDescendants(layers))
  const { parent, index, standing } = insertPositionInFront(engine, nodes)
  let box: Box | null = null
  // the container's box is measured in the parent's coordinates, so that it is rotated like the parent
  const space = parent.type === 'CANVAS' ? null : invert(engine.doc.pageMatrix(parent))
  for (const node of nodes) {
    const m = engine.doc.pageMatrix(node)
    const local = space ? multiply(space, m) : m
    const { x, y } = node.size
    for (const [px, py] of [
      [0, 0],
      [x, 0],
      [0, y],
      [x, y],
    ] as const)
      box = extendBox(box, {
        x: local.m00 * px + local.m01 * py + local.m02,
        y: local.m10 * px + local.m11 * py + local.m12,
        width: 0,
        height: 0,
      })
  }
  const { x, y, width, height } = box!
  const container = write.create(
    parent,
    {
      ...standing,
      ...fields,
      size: { x: Math.max(0.01, width + 2 * padding), y: Math.max(0.01, height + 2 * padding) },
      transform: translation(x - padding, y - padding),
    },
    index,
  )
  const left = new Set(nodes.map((node) => node.parent!))
  write.moveNodes(nodes, container, 0)
  for (const node of nodes) clearFlowFields(write, node)
  if (nodes.length === 1 && container.type !== 'SECTION') transferMaskToContainer(write, nodes[0]!, container)
  removeEmptyGroups(write, left)
  return container
}

/**
 * If the wrapped layer is a mask, makes its new container the mask instead. The masked layers are now siblings of the
 * container, so the layer itself would no longer mask them.
 */
function transferMaskToContainer(write: Write, node: DocNode, container: DocNode) {
  if (!node.get('mask')) return
  write.set(container, { mask: true, maskType: node.rec.maskType })
  write.set(node, { mask: undefined, maskType: undefined })
}

/**
 * Wraps layers in a new frame or component. If a wrapped layer filled its parent's auto layout, the new frame does so
 * instead.
 */
export function wrapInFrame(
  engine: EngineInstance,
  layers: readonly DocNode[],
  fields: Partial<NodeChange>,
): DocNode {
  const filling = filledSidesOf(layers)
  const frame = wrapInContainer(engine, layers, fields)
  makeFrameFillSides(engine.steps.write!, frame, filling)
  return frame
}

/** The fields of a frame that wraps layers. It doesn't clip them, as strokes and shadows extend beyond their boxes. */
export const UNCLIPPED_FRAME_FIELDS: Partial<NodeChange> = { type: 'FRAME', frameMaskDisabled: true }
const GROUP_FIELDS: Partial<NodeChange> = { ...UNCLIPPED_FRAME_FIELDS, resizeToFit: true }

/**
 * Whether a container can be removed while keeping its children. Instances and main components can't: instances would
 * lose their layers or properties.
 */
const canUnwrap = (node: DocNode) => !isInstance(node) && !isInstantiable(node)
const canUngroup = (node: DocNode | null) => !!node?.nodes.length && canUnwrap(node)

/** Replaces a container by its children, which keep their positions and size. */
function ungroupContainer(engine: EngineInstance, container: DocNode): DocNode[] {
  const write = engine.steps.write!
  const parent = container.parent!
  // in auto layout the children keep their order; elsewhere they keep their paint order, which a container can reverse
  const isPlaced = isAutoLayoutMode(parent.get('stackMode'))
  const children = [...container.nodes]
  const inTurn = isPlaced ? children : childrenInPaintOrder(container, children)
  const at = parent.nodes.indexOf(container)
  const filled = isPlaced ? [] : filledSidesThatHug(children)
  const standings = positionFieldsAfterUngrouping(container)
  write.moveNodes(inTurn, parent, at + 1)
  for (const [i, child] of children.entries()) write.set(child, standings[i]!)
  fixSideLengths(write, filled)
  write.remove(container)
  return children
}

/** Deletes the prototype arrow that the user clicked last. Returns false if there is none. */
function deleteSelectedPrototypeLink(engine: EngineInstance): boolean {
  const { link } = engine
  if (!link || !('action' in link)) return false
  const layer = engine.doc.layer(link.node)
  if (!layer) return false
  // if another user has already deleted the arrow, this does nothing; the layer must not be deleted instead
  changePrototypeLink(engine.steps.write!, layer, link, () => null)
  engine.link = null
  // clear the selection, because holding down the Delete key would otherwise delete the layer next
  engine.select([])
  return true
}

function deleteSelection(
  engine: EngineInstance,
  args: { refs?: unknown; ref?: unknown },
  layerIds: readonly string[],
) {
  const write = engine.steps.write!
  // delete a selected guide, measurement or grid track only if the caller doesn't list any layers; even an empty list
  // counts as one
  if (args.refs === undefined && args.ref === undefined) {
    if (deleteSelectedMeasurement(engine)) return
    if (!layerIds.length && engine.guide) {
      removeGuide(engine, guidKey(engine.guide))
      return
    }
    if (removeSelectedTracks(engine) || deleteSelectedPrototypeLink(engine)) return
  }
  const layers = engine.layers(layerIds)
  if (!layers.length) engine.refuse({ code: 'nothing-selected' })
  const free = layers.filter((layer) => !layer.get('locked'))
  if (!free.length) engine.refuse({ code: 'locked' })
  // layers inside an instance can't be deleted, so hide them there
  for (const layer of free)
    if (isPositionedByComponent(layer)) write.setVisibleFields(layer, { visible: false })
  const nodes = movableLayers(
    engine,
    free.map(({ id }) => id),
  )
  const parents = new Set(nodes.flatMap(({ parent }) => parent ?? []))
  write.removeAll(nodes)
  removeEmptyGroups(write, parents)
  engine.select([])
}

export const removeEmptyGroups = (write: Write, parents: Iterable<DocNode>) =>
  removeEmptyParentGroups(parents, (group) => write.remove(group))

const DUPLICATE_ARGS = { keepsSize: optional(flag('a section or set around stays as large as it is')) }

function duplicateLayers(
  engine: EngineInstance,
  { keepsSize }: ArgumentValues<typeof DUPLICATE_ARGS>,
  layerIds: readonly string[],
): string[] {
  const own = hooks.copySlotLayersForEditing(engine, engine.layers(layerIds))
  const nodes = requireMovableLayers(
    engine,
    own.map(({ id }) => id),
  )
  const write = engine.steps.write!
  const again = transformSinceLastCopy(engine, nodes)
  const sets = [...groupByParent(nodes)].filter(([parent]) => arrangesChildrenFreely(parent))
  const steps = new Map(
    again ? [] : sets.map(([parent, set]) => [parent, offsetToFreeSpace(engine, parent, set)]),
  )
  const made = copyInFrontOfOriginals(write, nodes)
  for (const [i, node] of nodes.entries()) {
    const copy = made[i]!
    const parent = node.parent!
    const step = steps.get(parent)
    const fields: Partial<NodeChange> = {}
    if (engine.view.renameDuplicatedLayers && hasOwnName(copy)) fields.name = nameOfCopy(node.get('name'))
    if (step) fields.transform = translateMatrix(node.transform, step.x, step.y)
    if (again) {
      const onPage = multiply(again, engine.doc.pageMatrix(node))
      fields.transform = roundRotation(transformInParent(parent, onPage))
    }
    write.set(copy, fields)
  }
  if (!keepsSize)
    for (const [parent, set] of groupByParent(made))
      if (arrangesChildrenFreely(parent)) growToContain(write, parent, set)
  if ([...steps.values()].some(Boolean))
    scrollIntoView(engine, made.map((node) => boundingBoxOnPage(node)).reduce(extendBox))
  const copies = made.map((node) => node.key)
  latestCopies.set(engine, {
    copies,
    sources: nodes.map((node) => node.key),
    put: again ? undefined : boundingBoxOnPage(made[0]!),
  })
  engine.select(copies)
  return copies
}

/**
 * Returns how the user has moved or rotated the last copies relative to their originals, so that the next copies can
 * repeat that step. Returns null unless exactly the last copies are duplicated again.
 */
function transformSinceLastCopy(engine: EngineInstance, nodes: readonly DocNode[]): Matrix | null {
  const last = latestCopies.get(engine)
  const source = engine.doc.node(last?.sources[0])
  if (!source || last!.copies.length !== nodes.length || nodes.some(({ key }, i) => key !== last!.copies[i]))
    return null
  const turn = roundRotation(
    multiply(engine.doc.pageMatrix(nodes[0]!), invert(engine.doc.pageMatrix(source))),
  )
  // don't repeat mirroring, as the next copy would cover the original
  if (
    !areMatricesEqual(turn, { ...IDENTITY_MATRIX, m02: turn.m02, m12: turn.m12 }) &&
    turn.m00 * turn.m11 > turn.m01 * turn.m10
  )
    return turn
  const [from, to, { put }] = [boundingBoxOnPage(source), boundingBoxOnPage(nodes[0]!), last!]
  if (put && put.x === to.x && put.y === to.y) return null
  return translation(to.x - from.x, to.y - from.y)
}

export const structureCommands: Record<string, Command> = {
  DELETE: {
    ...defineLayerCommand('Delete', {}, deleteSelection),
    dev: ({ measurement }) => measurement !== null,
    enabled: (it, refs) => refs.length > 0 || !!it.guide || it.measurement !== null,
  },
  DUPLICATE: defineLayerCommand('Duplicate', DUPLICATE_ARGS, duplicateLayers),
  GROUP: defineLayerCommand('Group', {}, (it, _args, refs) => {
    const group = wrapInContainer(it, requireMovableLayers(it, refs), {
      ...GROUP_FIELDS,
      name: nextLayerName(it, 'Group'),
    })
    it.select([group.key])
    return [group.key]
  }),
  FRAME_SELECTION: defineLayerCommand('Frame selection', {}, (it, _args, refs) => {
    const frame = wrapInFrame(it, requireMovableLayers(it, refs), {
      ...UNCLIPPED_FRAME_FIELDS,
      name: nextLayerName(it, 'Frame'),
    })
    it.select([frame.key])
    return [frame.key]
  }),
  WRAP_IN_SECTION: defineLayerCommand('Wrap in section', {}, (it, _args, refs) => {
    const nodes = requireMovableLayers(it, refs).filter(({ parent }) => canContainDesigns(parent!.type))
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    const fields = { type: 'SECTION', name: nextLayerName(it, 'Section'), fillPaints: SECTION_FILL } as const
    const section = wrapInContainer(it, nodes, fields, 40)
    it.select([section.key])
    return [section.key]
  }),
  UNGROUP: defineCommand(
    'Ungroup',
    { refs: layerRefs },
    (it, _args, refs) => {
      const nodes = requireMovableLayers(it, refs).filter(canUngroup)
      if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
      it.select(nodes.flatMap((node) => ungroupContainer(it, node)).map((node) => node.key))
    },
    (it, refs) => refs.some((ref) => canUngroup(it.doc.node(ref))),
  ),
  REMOVE_KEEP_CONTENTS: defineLayerCommand('Remove section', {}, (it, _args, refs) => {
    const nodes = requireMovableLayers(it, refs).filter(
      (node) => (node.type === 'SECTION' || node.type === 'FRAME') && canUnwrap(node),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    it.select(nodes.flatMap((node) => ungroupContainer(it, node)).map((node) => node.key))
  }),
  CONVERT_TO_SECTION: defineLayerCommand('Convert to section', {}, (it, _args, refs) => {
    const nodes = requireMovableLayers(it, refs).filter(
      (node) => node.type === 'FRAME' && canContainDesigns(node.parent!.type),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    for (const node of nodes) {
      if (isAutoLayoutMode(node.get('stackMode'))) removeAutoLayout(it.steps.write!, node)
      it.steps.write!.set(node, {
        type: 'SECTION',
        resizeToFit: undefined,
        frameMaskDisabled: undefined,
      })
    }
  }),
  CONVERT_TO_FRAME: defineLayerCommand('Convert to frame', {}, (it, _args, refs) => {
    const nodes = requireMovableLayers(it, refs).filter(
      (node) => node.type === 'SECTION' || node.type === 'BOOLEAN_OPERATION' || isGroup(node),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    for (const node of nodes)
      it.steps.write!.set(node, {
        type: 'FRAME',
        resizeToFit: undefined,
        frameMaskDisabled: node.type !== 'SECTION' || undefined,
        ...commonConstraintsOf([node]),
      })
  }),
}
