import { flag, type Given, optional, refs } from '../../src/shared/calls/args.ts'
import { holdsDesigns, isFlow, isGroup, isInstance, isMain } from '../../src/shared/document/kinds.ts'
import {
  IDENTITY,
  invert,
  type Matrix,
  moved,
  multiply,
  sameMatrix,
  settleTurn,
  translation,
  union,
} from '../../src/shared/geometry/matrix.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { byParent, endEmptied, isPinned, layerBox, outermost, placeUnder } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { type Command, hooks } from '../hooks.ts'
import { keepInView } from '../input/camera.ts'
import { copyInFront, copyName, hasOwnName, lastCopies } from '../input/copies.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, NodeChange } from '../layer.ts'
import { removeSelectedTracks } from '../layout/grid-tracks.ts'
import { paintOrder } from '../layout/order.ts'
import {
  endFlow,
  filledHugging,
  fillInstead,
  fillingOf,
  forgetPlace,
  standingsWithout,
  stopHugging,
  tiesOf,
} from '../layout/standing.ts'
import { inOrder } from '../scene/scenes.ts'
import type { Write } from '../steps/write.ts'
import { movable, needSome } from './arrange.ts'
import { makeRoom, showsApart, stepAside } from './aside.ts'
import { command, layerCommand } from './command.ts'
import { SECTION_FILL } from './defaults.ts'
import { freeName } from './free-name.ts'
import { placeInFront } from './in-front.ts'
import { changeLink } from './links.ts'
import { removeMarked } from './measurements.ts'
import { removeGuide } from './view.ts'

/** Wraps layers in a new container in front of them; nothing moves on the page. */
export function wrap(
  it: EngineInstance,
  chosen: readonly DocNode[],
  fields: Partial<NodeChange>,
  pad = 0,
): DocNode {
  const write = it.steps.write!
  const nodes = inOrder(it, outermost(chosen))
  const { parent, index, standing } = placeInFront(it, nodes)
  let box: Box | null = null
  // in the parent's own space, so that a turned frame gets a turned group
  const space = parent.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(parent))
  for (const node of nodes) {
    const m = it.doc.pageMatrix(node)
    const local = space ? multiply(space, m) : m
    const { x, y } = node.size
    for (const [px, py] of [
      [0, 0],
      [x, 0],
      [0, y],
      [x, y],
    ] as const)
      box = union(box, {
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
      size: { x: Math.max(0.01, width + 2 * pad), y: Math.max(0.01, height + 2 * pad) },
      transform: translation(x - pad, y - pad),
    },
    index,
  )
  const left = new Set(nodes.map((node) => node.parent!))
  write.moveAll(nodes, container, 0)
  for (const node of nodes) forgetPlace(write, node)
  if (nodes.length === 1 && container.type !== 'SECTION') passMaskOn(write, nodes[0]!, container)
  removeEmptied(write, left)
  return container
}

/** What a layer masks lies beside the one that came around it. */
function passMaskOn(write: Write, node: DocNode, container: DocNode) {
  if (!node.get('mask')) return
  write.set(container, { mask: true, maskType: node.rec.maskType })
  write.set(node, { mask: undefined, maskType: undefined })
}

/** The same with a frame or component, which goes on filling the room that a layer filled. */
export function wrapInFrame(
  it: EngineInstance,
  chosen: readonly DocNode[],
  fields: Partial<NodeChange>,
): DocNode {
  const filling = fillingOf(chosen)
  const frame = wrap(it, chosen, fields)
  fillInstead(it.steps.write!, frame, filling)
  return frame
}

/** A frame laid round layers: it cuts nothing off, as their lines and shadows reach beyond their boxes. */
export const FRAME_ROUND: Partial<NodeChange> = { type: 'FRAME', frameMaskDisabled: true }
const GROUP_FIELDS: Partial<NodeChange> = { ...FRAME_ROUND, resizeToFit: true }

/** Instances would lose their layers with a component, and their properties with its set. */
const canUnwrap = (node: DocNode) => !isInstance(node) && !isMain(node)
const canUngroup = (node: DocNode | null) => !!node?.nodes.length && canUnwrap(node)

/** Puts a container's children in its place and removes it. */
function unwrap(it: EngineInstance, container: DocNode): DocNode[] {
  const write = it.steps.write!
  const parent = container.parent!
  // a flow takes them in their order; elsewhere who lay on top of whom still does
  const isPlaced = isFlow(parent.get('stackMode'))
  const children = [...container.nodes]
  const inTurn = isPlaced ? children : paintOrder(container, children)
  const at = parent.nodes.indexOf(container)
  const filled = isPlaced ? [] : filledHugging(children)
  const standings = standingsWithout(container)
  write.moveAll(inTurn, parent, at + 1)
  for (const [i, child] of children.entries()) write.set(child, standings[i]!)
  stopHugging(write, filled)
  write.remove(container)
  return children
}

/** The link that was last pressed on the canvas. */
function removeLink(it: EngineInstance): boolean {
  const { link } = it
  if (!link || !('action' in link)) return false
  const layer = it.doc.layer(link.node)
  if (!layer) return false
  // also when somebody else has removed it meanwhile: the layer was never meant
  changeLink(it.steps.write!, layer, link, () => null)
  it.link = null
  // a key held too long would take the layer as well
  it.select([])
  return true
}

function remove(it: EngineInstance, args: { refs?: unknown; ref?: unknown }, refs: readonly string[]) {
  const write = it.steps.write!
  // whoever names layers, or none, means no guide and no tracks that a person has chosen meanwhile
  if (args.refs === undefined && args.ref === undefined) {
    if (removeMarked(it)) return
    if (!refs.length && it.guide) {
      removeGuide(it, guidKey(it.guide))
      return
    }
    if (removeSelectedTracks(it) || removeLink(it)) return
  }
  const layers = it.layers(refs)
  if (!layers.length) it.refuse({ code: 'nothing-selected' })
  const free = layers.filter((layer) => !layer.get('locked'))
  if (!free.length) it.refuse({ code: 'locked' })
  // a sublayer can't go: it is hidden in this instance
  for (const layer of free) if (isPinned(layer)) write.setShown(layer, { visible: false })
  const nodes = movable(
    it,
    free.map(({ id }) => id),
  )
  const parents = new Set(nodes.flatMap(({ parent }) => parent ?? []))
  write.removeAll(nodes)
  removeEmptied(write, parents)
  it.select([])
}

export const removeEmptied = (write: Write, parents: Iterable<DocNode>) =>
  endEmptied(parents, (group) => write.remove(group))

const DUPLICATE = { keepsSize: optional(flag('a section or set around stays as large as it is')) }

function duplicate(
  it: EngineInstance,
  { keepsSize }: Given<typeof DUPLICATE>,
  refs: readonly string[],
): string[] {
  const own = hooks.ownInSlots(it, it.layers(refs))
  const nodes = needSome(
    it,
    own.map(({ id }) => id),
  )
  const write = it.steps.write!
  const again = movedSince(it, nodes)
  const sets = [...byParent(nodes)].filter(([parent]) => showsApart(parent))
  const steps = new Map(again ? [] : sets.map(([parent, set]) => [parent, stepAside(it, parent, set)]))
  const made = copyInFront(write, nodes)
  for (const [i, node] of nodes.entries()) {
    const copy = made[i]!
    const parent = node.parent!
    const step = steps.get(parent)
    const fields: Partial<NodeChange> = {}
    if (it.view.renameDuplicatedLayers && hasOwnName(copy)) fields.name = copyName(node.get('name'))
    if (step) fields.transform = moved(node.transform, step.x, step.y)
    if (again) {
      const onPage = multiply(again, it.doc.pageMatrix(node))
      fields.transform = settleTurn(placeUnder(parent, onPage))
    }
    write.set(copy, fields)
  }
  if (!keepsSize)
    for (const [parent, set] of byParent(made)) if (showsApart(parent)) makeRoom(write, parent, set)
  if ([...steps.values()].some(Boolean)) keepInView(it, made.map((node) => layerBox(node)).reduce(union))
  const copies = made.map((node) => node.key)
  lastCopies.set(it, {
    copies,
    sources: nodes.map((node) => node.key),
    put: again ? undefined : layerBox(made[0]!),
  })
  it.select(copies)
  return copies
}

/**
 * From layers to the copies made of them last, if these are meant and were moved or turned by hand: the next go as far
 * again, round the same centre.
 */
function movedSince(it: EngineInstance, nodes: readonly DocNode[]): Matrix | null {
  const last = lastCopies.get(it)
  const source = it.doc.node(last?.sources[0])
  if (!source || last!.copies.length !== nodes.length || nodes.some(({ key }, i) => key !== last!.copies[i]))
    return null
  const turn = settleTurn(multiply(it.doc.pageMatrix(nodes[0]!), invert(it.doc.pageMatrix(source))))
  // a mirrored copy would be followed by one that lies on its source
  if (
    !sameMatrix(turn, { ...IDENTITY, m02: turn.m02, m12: turn.m12 }) &&
    turn.m00 * turn.m11 > turn.m01 * turn.m10
  )
    return turn
  const [from, to, { put }] = [layerBox(source), layerBox(nodes[0]!), last!]
  if (put && put.x === to.x && put.y === to.y) return null
  return translation(to.x - from.x, to.y - from.y)
}

export const structureCommands: Record<string, Command> = {
  DELETE: {
    ...layerCommand('Delete', {}, remove),
    dev: ({ measurement }) => measurement !== null,
    enabled: (it, refs) => refs.length > 0 || !!it.guide || it.measurement !== null,
  },
  DUPLICATE: layerCommand('Duplicate', DUPLICATE, duplicate),
  GROUP: layerCommand('Group', {}, (it, _args, refs) => {
    const group = wrap(it, needSome(it, refs), { ...GROUP_FIELDS, name: freeName(it, 'Group') })
    it.select([group.key])
    return [group.key]
  }),
  FRAME_SELECTION: layerCommand('Frame selection', {}, (it, _args, refs) => {
    const frame = wrapInFrame(it, needSome(it, refs), { ...FRAME_ROUND, name: freeName(it, 'Frame') })
    it.select([frame.key])
    return [frame.key]
  }),
  WRAP_IN_SECTION: layerCommand('Wrap in section', {}, (it, _args, refs) => {
    const nodes = needSome(it, refs).filter(({ parent }) => holdsDesigns(parent!.type))
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    const fields = { type: 'SECTION', name: freeName(it, 'Section'), fillPaints: SECTION_FILL } as const
    const section = wrap(it, nodes, fields, 40)
    it.select([section.key])
    return [section.key]
  }),
  UNGROUP: command(
    'Ungroup',
    { refs },
    (it, _args, refs) => {
      const nodes = needSome(it, refs).filter(canUngroup)
      if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
      it.select(nodes.flatMap((node) => unwrap(it, node)).map((node) => node.key))
    },
    (it, refs) => refs.some((ref) => canUngroup(it.doc.node(ref))),
  ),
  REMOVE_KEEP_CONTENTS: layerCommand('Remove section', {}, (it, _args, refs) => {
    const nodes = needSome(it, refs).filter(
      (node) => (node.type === 'SECTION' || node.type === 'FRAME') && canUnwrap(node),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    it.select(nodes.flatMap((node) => unwrap(it, node)).map((node) => node.key))
  }),
  CONVERT_TO_SECTION: layerCommand('Convert to section', {}, (it, _args, refs) => {
    const nodes = needSome(it, refs).filter(
      (node) => node.type === 'FRAME' && holdsDesigns(node.parent!.type),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    for (const node of nodes) {
      if (isFlow(node.get('stackMode'))) endFlow(it.steps.write!, node)
      it.steps.write!.set(node, {
        type: 'SECTION',
        resizeToFit: undefined,
        frameMaskDisabled: undefined,
      })
    }
  }),
  CONVERT_TO_FRAME: layerCommand('Convert to frame', {}, (it, _args, refs) => {
    const nodes = needSome(it, refs).filter(
      (node) => node.type === 'SECTION' || node.type === 'BOOLEAN_OPERATION' || isGroup(node),
    )
    if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
    for (const node of nodes)
      it.steps.write!.set(node, {
        type: 'FRAME',
        resizeToFit: undefined,
        frameMaskDisabled: node.type !== 'SECTION' || undefined,
        ...tiesOf([node]),
      })
  }),
}
