import { STANDING_FIELDS } from '../../src/shared/components/overrides.ts'
import {
  changedItems,
  isNear,
  sameValue,
  textsBefore,
  valueIn,
  withItems,
} from '../../src/shared/document/index.ts'
import { isGroup, isMain } from '../../src/shared/document/kinds.ts'
import { IDENTITY, invert, moved, multiply, storedMatrix } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import {
  guidKey,
  type Matrix,
  type NodeChange,
  type ParentIndex,
  type TextData,
  type Vector,
} from '../../src/shared/schema/index.ts'
import { nameOf } from '../../src/shared/text/clip.ts'
import { mergeUndone } from '../../src/shared/text/taken-apart.ts'
import type { Doc } from '../doc/doc.ts'
import { chain, endEmptied } from '../doc/layers.ts'
import { byPosition, type DocNode, MAX_DEPTH } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'
import {
  cornerOf,
  depthOf,
  type Edits,
  hasKeys,
  type NodeEdit,
  originalOf,
  spaceOf,
  spacesIn,
} from './change.ts'
import { isHoused, placeBefore, placesBefore, putBack } from './housed.ts'
import { freeKeys } from './keys.ts'
import {
  cornerOfLeft,
  followsLayout,
  isEdited,
  isElsewhere,
  isPushed,
  placeBack,
  refitBy,
  refitted,
  textsApart,
  withoutFill,
  withoutShift,
} from './others.ts'

/** The fields that each node is about to get. */
type Plan = Map<DocNode, Record<string, unknown>>

/**
 * Takes a step's edits back where they still stand: what somebody else wrote since stays. The caller keeps the
 * notes of what really changed, which are the way back. `spared` layers stay although the step made them, `at` that time;
 * it is unknown of what was undone and is done again.
 */
export function revert(doc: Doc, made: Edits, spared: ReadonlySet<DocNode> = new Set(), at?: number) {
  const edits = besideGone(
    doc,
    refitted(made, (key) => doc.node(key)?.rec, spacesIn(doc)),
  )
  const created: NodeEdit[] = []
  const removed: NodeEdit[] = []
  for (const edit of edits.values()) {
    if (edit.created) created.push(edit)
    else if (edit.removed) removed.push(edit)
  }
  const back = new Set<DocNode>()
  doc.batch(() => {
    for (const edit of removed) {
      // what it lay in first: of a layer that was moved before it went, that isn't what it lay in last
      const missing = new Set<NodeEdit>()
      for (let at: NodeEdit | undefined = edit; at?.removed && !doc.node(at.removed.guid); ) {
        if (missing.has(at)) break
        missing.add(at)
        const parent: NodeChange['parentIndex'] = at.removed.parentIndex
        at = parent && edits.get(guidKey(parent.guid))
      }
      for (const each of [...missing].reverse()) back.add(doc.put(withParent(doc, each, edits)))
    }
    for (const edit of removed) {
      const node = doc.node(edit.removed!.guid)!
      if (!node.rec.isSoftDeleted || edit.removed!.isSoftDeleted) continue
      // somebody had placed the component meanwhile: for them it was hidden away
      const { parentIndex, transform } = withParent(doc, edit, edits)
      doc.assign(node, { parentIndex, transform, isSoftDeleted: undefined })
    }
  })
  const plan: Plan = new Map()
  for (const [key, edit] of edits) {
    const node = edit.before && doc.node(key)
    if (node) plan.set(node, standingFields(node, edit, edits, at === undefined))
  }
  avoidCircles(doc, plan)
  const own = new Set(created.flatMap(({ created: rec }) => doc.node(rec!.guid) ?? []))
  for (const node of spared) own.delete(node)
  leaveOwn(doc, edits, plan, own)
  if (at !== undefined && doc.othersPlaced.size) keepAmongOthers(doc, plan, own, at)
  const mains = takeMains(plan)
  const filling = placesIn([...own, ...spared, ...mains.keys()], plan)
  for (const [key, { still = {} }] of edits) {
    const holder = hasKeys(still) && doc.node(key)
    if (holder && 'stackMode' in (plan.get(holder) ?? {})) endFlow(holder, still, plan)
  }
  const resting: [DocNode, NonNullable<NodeEdit['shift']>][] = []
  const groups: [DocNode, NodeEdit][] = []
  for (const [key, edit] of edits) {
    const group = edit.shift && doc.node(key)
    const fields = group && plan.get(group)
    if (!fields) continue
    groups.push([group, edit])
    if ('transform' in (edit.before ?? {}) && !('transform' in fields) && !goesElsewhere(group, fields))
      resting.push([group, edit.shift!])
  }
  for (const [group, { shift, still = {} }] of groups) shiftChildren(group, shift!, still, plan, back)
  // where somebody has put a group since, it only loses what fitting had added to its place
  for (const [group, shift] of resting) {
    const fields = plan.get(group)!
    fields.transform = withoutShift((fields.transform as Matrix | undefined) ?? group.rec.transform, shift)
  }
  const kept = keptPlaces(doc, plan, edits)
  const places = placesBefore(doc, edits, (node) => {
    const fields = plan.get(node) ?? {}
    return 'transform' in fields || 'parentIndex' in fields
  })
  let moving = 0
  for (const fields of plan.values()) if ('parentIndex' in fields) moving++
  doc.moving(moving, () => {
    for (const [node, fields] of plan) if (hasKeys(fields)) doc.assign(node, fields as Partial<NodeChange>)
  })
  // layers that lie in groups again are seen where those begin
  if (doc.fits.size > 0 && kept.length + places.size > 0) hooks.layout(doc, doc.marked.fresh())
  for (const [node, place] of kept) {
    doc.assign(node, { transform: storedMatrix(multiply(invert(spaceOf(node.parent!)), place)) })
  }
  putBack(doc, places)
  // only now does nothing show them any more but what others did
  endMains(doc, mains, own)
  hooks.keepUsed(doc, own)
  for (const [main, places] of filling)
    if (isMain(main.rec) && !own.has(main))
      for (const [node, place] of places) doc.assign(node, place as Partial<NodeChange>)
  // deepest first, and only while nothing that others made lies inside
  const going = new Set<DocNode>()
  /** A node and all that lies in it; null when others made some of that. Layers may lie thousands deep here. */
  const ownTree = (top: DocNode): DocNode[] | null => {
    const tree = [top]
    for (const node of tree)
      for (const child of [...node.nodes, ...node.motion]) {
        if (!own.has(child)) return null
        if (!going.has(child)) tree.push(child)
      }
    return tree
  }
  for (const { created: rec } of created) {
    const node = doc.node(rec!.guid)
    if (!node || going.has(node) || !own.has(node)) continue
    const tree = ownTree(node)
    if (tree) for (const each of tree.reverse()) going.add(each)
    else if (node.rec.isSlotContent && node.parent) keepFilled(node.parent, edits)
  }
  doc.moving(going.size, () => {
    for (const node of going) doc.drop(node)
  })
}

/** Removes the groups that an undo left without a layer, and those that it brought back without one. */
export function dropEmptied(doc: Doc, undone: Trace) {
  const left = new Set<DocNode>()
  undone.forEach((notes, node) => {
    if (notes.created) left.add(node)
    const { parentIndex } = notes.removed ? originalOf(node, notes) : notes.before
    const from = parentIndex && doc.node(parentIndex.guid)
    if (from) left.add(from)
  })
  endEmptied(left, (group) => {
    const tree = [group]
    for (const each of tree) tree.push(...each.nodes, ...each.motion)
    for (const each of tree.reverse()) doc.drop(each)
  })
}

/**
 * The sizes in which others see layers of a step that they have put elsewhere since, or resized. An instance's record may
 * say less: it is as large as its component where nothing else sizes it.
 */
export function sizesOfOthers(doc: Doc, edits: Edits): Map<DocNode, Vector> {
  const sizes = new Map<DocNode, Vector>()
  for (const [key, edit] of edits) {
    const { before, after } = edit
    const node = before && doc.node(key)
    if (!node || (before.type ?? node.type) !== 'INSTANCE') continue
    const isOurs = !after?.size || !differs(node, after, 'size')
    const isResized = !isOurs && !followsLayout(node.rec, node.parent?.rec, after, 'size')
    // what was detached was as large before: where it filled its list, nothing says so any more
    const isDetached = isOurs && !!after?.size && before.type === 'INSTANCE'
    if (isResized || isDetached || isHoused(node, edit)) sizes.set(node, node.size)
  }
  return sizes
}

/** Gives instances these sizes where nothing around them says another. True when that changes one. */
export function keepSizesOfOthers(doc: Doc, sizes: ReadonlyMap<DocNode, Vector>): boolean {
  let isChanged = false
  for (const [node, { x, y }] of sizes) {
    if (doc.node(node.key) !== node || node.type !== 'INSTANCE') continue
    const now = node.size
    const isFixed = (axis: 'x' | 'y') =>
      sizingOf(node.rec as SizingNode, node.parent?.rec as SizingNode, axis) !== 'FILL'
    const size = { x: isFixed('x') ? x : now.x, y: isFixed('y') ? y : now.y }
    if (Math.abs(size.x - now.x) < 0.001 && Math.abs(size.y - now.y) < 0.001) continue
    doc.assign(node, hooks.ownFields(node.rec, { size }))
    isChanged = true
  }
  return isChanged
}

/** What makes a layer a component or a set. */
const OF_MAINS = ['type', 'isStateGroup', 'componentPropDefs', 'variantPropSpecs'] as const

/** Takes out of the plan what would make plain layers of components again. */
function takeMains(plan: Plan): Plan {
  const mains: Plan = new Map()
  for (const [node, fields] of plan) {
    if (!isMain(node.rec) || isMain({ ...node.rec, ...fields })) continue
    const own: Record<string, unknown> = {}
    for (const field of OF_MAINS) {
      if (field in fields) own[field] = fields[field]
      delete fields[field]
    }
    mains.set(node, own)
  }
  return mains
}

/** What says where a layer lies, and how it keeps its place there. */
const PLACE = ['parentIndex', 'transform', 'size', ...STANDING_FIELDS] as const

/**
 * The places of layers that a step put into a component and that are to leave it again: one that stays for what others
 * made of it would show nothing without them.
 */
function placesIn(nodes: readonly DocNode[], plan: Plan): Map<DocNode, Plan> {
  const found = new Map<DocNode, Plan>()
  const mains = new Set(nodes.filter(({ rec }) => isMain(rec)))
  if (!mains.size) return found
  for (const [node, fields] of plan) {
    if (!goesElsewhere(node, fields)) continue
    const main = chain(node.parent).find((up) => mains.has(up))
    if (!main) continue
    const place = Object.fromEntries(PLACE.map((field) => [field, node.rec[field]]))
    found.set(main, (found.get(main) ?? new Map()).set(node, place))
  }
  return found
}

/** A layer that a step made a component of stays one while others show it. */
function endMains(doc: Doc, mains: Plan, own: ReadonlySet<DocNode>) {
  if (!mains.size) return
  const going = new Set([...own, ...mains.keys()])
  hooks.keepUsed(doc, going)
  for (const [node, fields] of mains) if (going.has(node)) doc.assign(node, fields as Partial<NodeChange>)
}

/** A slot's content that stays for what others put into it would show nowhere without the value that names it. */
function keepFilled(instance: DocNode, edits: Edits) {
  const { before = {}, after = {} } = edits.get(instance.key) ?? {}
  for (const field of ['componentPropAssignments', 'symbolData'] as const) {
    const items = standingItems(field, instance.rec[field], before[field], after[field])
    if (items.length)
      instance.doc.assign(instance, { [field]: withItems(field, instance.rec[field], after[field], items) })
  }
}

/** What a step took out of a group that is gone since goes back into what that lay in. */
function besideGone(doc: Doc, edits: Edits): Edits {
  let result = edits
  for (const [key, edit] of edits) {
    const { before, after, left } = edit
    const group = before?.parentIndex
    const home = group && left?.around && doc.node(left.around.of)
    if (!home || doc.node(group.guid) || edits.get(guidKey(group.guid))?.removed) continue
    if (!isElsewhere(before, after!)) continue
    const place = multiply(left.corner, before.transform ?? IDENTITY)
    const transform = storedMatrix(multiply(invert(left.around!), place))
    if (result === edits) result = new Map(edits)
    const parentIndex = { guid: home.guid, position: group.position }
    result.set(key, { ...edit, before: { ...before, parentIndex, transform } })
  }
  return result
}

/** The nearest of its old parents that is still there takes a node back. */
function withParent(doc: Doc, edit: NodeEdit, edits: Edits): NodeChange {
  const rec = edit.removed!
  const parent = rec.parentIndex
  if (!parent || doc.node(parent.guid)) return rec
  for (const key of edit.ancestors!) {
    const up = doc.node(key)
    if (!up || up === doc.root) continue
    const found = { ...rec, parentIndex: { guid: up.guid, position: parent.position } }
    if (!edit.left) return found
    // its place counts from where the one that is gone began before the step
    const corner = withoutShift(
      cornerOfLeft(edit.left, spacesIn(doc)),
      edits.get(guidKey(parent.guid))?.shift,
    )
    const place = multiply(corner, rec.transform ?? IDENTITY)
    return { ...found, transform: storedMatrix(multiply(invert(spaceOf(up)), place)) }
  }
  return rec
}

const goesElsewhere = ({ rec }: DocNode, fields: Record<string, unknown>): boolean =>
  !!fields.parentIndex && isElsewhere(rec, fields)

/** Where those lie on their page that go back into what they lay in, but stay where others have put them since. */
function keptPlaces(doc: Doc, plan: Plan, edits: Edits): [DocNode, Matrix][] {
  const kept: [DocNode, Matrix][] = []
  for (const [node, fields] of plan) {
    // a layer that only goes along with its group is in no edit
    const { before = {}, shift } = edits.get(node.key) ?? {}
    if (goesElsewhere(node, fields) && !('transform' in fields) && 'transform' in before)
      kept.push([node, withoutShift(spaceOf(node), shift)])
  }
  // one may lie in another
  return kept.sort(([a], [b]) => depthOf(a) - depthOf(b))
}

/** The old values of what is still as the step left it, or has changed since without anybody's doing. */
function standingFields(
  node: DocNode,
  edit: NodeEdit,
  edits: Edits,
  again: boolean,
): Record<string, unknown> {
  const fields: Record<string, unknown> = {}
  const before = edit.before as Record<string, unknown>
  const after = edit.after as Record<string, unknown>
  const { rec } = node
  const around = node.parent?.rec
  const isAdrift = isLeftAdrift(node, edit)
  for (const field in before) {
    const now = rec[field as keyof NodeChange]
    if (sameValue(now, after[field]) || (isAdrift && (field === 'parentIndex' || field === 'transform'))) {
      fields[field] = before[field]
      continue
    }
    const items = standingItems(field, now, after[field], before[field], again)
    if (items.length) {
      const texts = textsBefore(field, after[field], items)
      fields[field] = withItems(field, now, before[field], items, false, texts, mergeUndone)
    } else if (field === 'transform') {
      const place = placeBack(rec, around, edit.before!, edit.after!, refitOf(node, edit, edit.after!))
      const fit = place === null && fitByOthers(node, edit)
      if (place !== null) fields.transform = place
      else if (fit) fields.transform = multiply(edit.before!.transform ?? IDENTITY, fit)
    } else if (field === 'size') {
      const size = !isStretched(node, edits) && withoutFill(rec, around, edit.after!.size, edit.before!.size)
      if (size) fields.size = hasNewcomers(node, edit, edits) ? larger(size, rec.size!) : size
    } else if (field === 'parentIndex' && isOnlyReordered(node, edit)) fields.parentIndex = before.parentIndex
  }
  // its place counts from where somebody has put it since
  if (!isAdrift && isHoused(node, edit) && !isReorderedThere(node, edit)) delete fields.transform
  // a text that keeps what others typed is named by all of it
  if ('name' in before && 'textData' in before && rec.autoRename && differs(node, after, 'textData')) {
    const text = ('textData' in fields ? fields.textData : rec.textData) as TextData | undefined
    fields.name = nameOf(text?.characters ?? '') || rec.name
  }
  return fields
}

/** Whether a layer only lies in something else since others deleted what a step had put it into. */
function isLeftAdrift(node: DocNode, { after = {}, corner }: NodeEdit): boolean {
  const { parentIndex, transform } = after
  if (!parentIndex || !transform || !corner || node.doc.node(parentIndex.guid)) return false
  return isNear(multiply(corner, transform), spaceOf(node))
}

/** How far a group begins from where a step put it, when that is only since others moved what lies at its edge. */
function fitByOthers({ doc, key, rec }: DocNode, { after, shift }: NodeEdit): Matrix | null {
  const left = after?.transform
  if (!left || !rec.transform || shift) return null
  let fit = IDENTITY
  for (const { x, y } of doc.othersFits.get(key)?.toReversed() ?? []) {
    fit = moved(fit, x, y)
    if (isNear(multiply(left, fit), rec.transform)) return fit
  }
  return null
}

/** How far the corner of a layer's group has moved since, when that alone gave it another place. */
function refitOf({ doc, rec, parent }: DocNode, { corner }: NodeEdit, { transform }: Partial<NodeChange>) {
  if (!corner || !parent) return null
  const by = refitBy(rec, transform, corner, cornerOf(parent))
  if (by || !transform || !rec.transform || corner.of !== parent.key || !isGroup(parent.rec)) return by
  // others may have moved all of the group as well
  const fits = doc.othersFits.get(parent.key) ?? []
  let sum = { x: 0, y: 0 }
  for (const { x, y } of fits.toReversed()) {
    sum = { x: sum.x + x, y: sum.y + y }
    if (isNear(moved(transform, -sum.x, -sum.y), rec.transform)) return sum
  }
  return null
}

/** Whether somebody changed a layer that a step made. */
function isOthersNow(node: DocNode, edit: NodeEdit): boolean {
  const made = edit.created!
  const { transform } = refitOf(node, edit, made) ? node.rec : made
  return isEdited(node.rec, node.parent?.rec, { ...made, transform })
}

/** Whether a layer still lies in what a step put it into: its place among others there says nothing about the old one. */
const isOnlyReordered = ({ rec }: DocNode, { before, after }: NodeEdit): boolean =>
  !isElsewhere(rec, after!) && isElsewhere(before!, after!)

/**
 * Whether a colleague only reordered a layer in the parent out of which a step had taken it, before hearing of that step.
 * The layer then is in its old parent, with the position that it got outside.
 */
const isReorderedThere = ({ rec }: DocNode, { before = {}, after = {} }: NodeEdit): boolean =>
  !!after.transform &&
  !isElsewhere(rec, before) &&
  isElsewhere(before, after) &&
  sameValue(rec.transform, after.transform)

/** Whether layers that keep to a container's edges lie elsewhere than a step left them: they'd be cut off without it. */
const isStretched = (container: DocNode, edits: Edits): boolean =>
  container.nodes.some((child) => {
    const { after = {} } = edits.get(child.key) ?? {}
    if (isInFlow(child.rec as SizingNode, container.rec as SizingNode)) return false
    return (['transform', 'size'] as const).some((field) => field in after && differs(child, after, field))
  })

/** Whether others put something into a layer since a step made a row of it: that would be cut off in a smaller one. */
const hasNewcomers = ({ nodes }: DocNode, { still }: NodeEdit, edits: Edits): boolean =>
  !!still && nodes.some(({ key }) => !(key in still) && !edits.has(key))

const larger = (a: Vector, b: Vector): Vector => ({ x: Math.max(a.x, b.x), y: Math.max(a.y, b.y) })

/**
 * The items of a field that a step changed and nobody else since. Of texts each letter stands by itself, but for those
 * that the step began: without them there would be none for what others typed. Where others wrote anew what the step
 * wrote, their words stay.
 */
function standingItems(
  field: string,
  now: unknown,
  after: unknown,
  before: unknown,
  again = false,
): string[] {
  const theirs = new Set(changedItems(field, after, now))
  for (const { key = '' } of textsApart(field, before, after, now, again)) theirs.delete(key)
  return changedItems(field, before, after)?.filter((key) => !theirs.has(key)) ?? []
}

/** What only the flow that a step began has moved since lies where it did before that. */
function endFlow(holder: DocNode, still: NonNullable<NodeEdit['still']>, plan: Plan) {
  for (const child of holder.nodes) {
    const fields = plan.get(child) ?? {}
    const place = still[child.key]
    if (!place || 'transform' in fields || goesElsewhere(child, fields)) continue
    if (isPushed(child.rec, holder.rec, place)) plan.set(child, { ...fields, transform: place })
  }
}

/** The group's origin goes back: children that others moved since, or brought, must not jump with it. */
function shiftChildren(
  group: DocNode,
  shift: { x: number; y: number },
  still: NonNullable<NodeEdit['still']>,
  plan: Plan,
  back: ReadonlySet<DocNode>,
) {
  for (const child of group.nodes) {
    // what comes back knows its place from the old origin
    if (back.has(child)) continue
    const fields = plan.get(child) ?? {}
    const to = fields.parentIndex as NodeChange['parentIndex']
    // and so does what goes back to where it was
    if ('transform' in fields || (to && guidKey(to.guid) !== group.key)) continue
    if (child.key in still && sameValue(child.rec.transform, still[child.key])) continue
    fields.transform = moved(child.rec.transform ?? IDENTITY, shift.x, shift.y)
    plan.set(child, fields)
  }
}

/** A node stays where it is when its old parent is gone, or would lie inside it once all have moved. */
function avoidCircles(doc: Doc, plan: Plan) {
  const planned = (node: DocNode) => plan.get(node)?.parentIndex as NodeChange['parentIndex']
  const parentOf = (node: DocNode) => (planned(node) ? doc.node(planned(node)!.guid) : node.parent)
  const isStuck = (node: DocNode) => {
    let up = parentOf(node)
    if (!up) return true
    for (let depth = 0; up && up !== node && depth < MAX_DEPTH; depth++) up = parentOf(up)
    return up === node
  }
  // one that stays may be in the way of another
  for (let again = true; again; ) {
    again = false
    for (const [node, fields] of plan) {
      if (!fields.parentIndex || !isStuck(node)) continue
      // its old place counts from what it lay in
      if (goesElsewhere(node, fields)) delete fields.transform
      delete fields.parentIndex
      again = true
    }
  }
}

/** What a step put into layers that it made, out of one that others deleted since, comes to lie beside those. */
function leaveOwn(doc: Doc, edits: Edits, plan: Plan, own: ReadonlySet<DocNode>) {
  const leaving = new Map<DocNode, DocNode[]>()
  for (const [node, fields] of plan) {
    const old = edits.get(node.key)?.before?.parentIndex
    if (!old || 'parentIndex' in fields || doc.node(old.guid) || !own.has(node.parent!)) continue
    const top = chain(node.parent).findLast((up) => own.has(up))!
    const nodes = leaving.get(top)
    if (nodes) nodes.push(node)
    else leaving.set(top, [node])
  }
  for (const [top, nodes] of leaving) {
    // what it lay in is gone, too, and whoever deleted that has yet to say where it goes
    if (!top.parent) continue
    for (const node of nodes) delete plan.get(node)!.transform
    putBeside(top, nodes.sort(byPosition), plan)
  }
}

/**
 * What a step took into a layer that it made comes back beside that where others have put theirs in between since: its old
 * place says nothing about those.
 */
function keepAmongOthers(doc: Doc, plan: Plan, own: ReadonlySet<DocNode>, at: number) {
  const returning = new Map<DocNode, DocNode[]>()
  const indices = new Map<DocNode, number>()
  /** Whether there are layers between one that a step made and an old place beside it, all of them put there since. */
  const isSplit = (made: DocNode, before: DocNode) => {
    const { nodes } = made.parent!
    if (!indices.has(made)) indices.set(made, nodes.indexOf(made))
    const way = byPosition(before, made) < 0 ? -1 : 1
    let count = 0
    for (let i = indices.get(made)! + way; nodes[i] && byPosition(nodes[i]!, before) * way < 0; i += way) {
      if (own.has(nodes[i]!)) continue
      if ((doc.othersPlaced.get(nodes[i]!.key) ?? 0) < at) return false
      count++
    }
    return count > 0
  }
  for (const [node, fields] of plan) {
    const old = fields.parentIndex as NodeChange['parentIndex']
    const made = node.parent!
    if (!old || !own.has(made) || made.parent?.key !== guidKey(old.guid)) continue
    if (!isSplit(made, { position: old.position, guid: node.guid } as DocNode)) continue
    const nodes = returning.get(made)
    if (nodes) nodes.push(node)
    else returning.set(made, [node])
  }
  const keyOf = (node: DocNode) => (plan.get(node)!.parentIndex as ParentIndex).position
  for (const [made, nodes] of returning) {
    nodes.sort((a, b) => (keyOf(a) < keyOf(b) ? -1 : 1))
    putBeside(made, nodes, plan)
  }
}

function putBeside(made: DocNode, nodes: readonly DocNode[], plan: Plan) {
  const { parent, position: own } = made
  const keys = freeKeys(parent!.nodes, parent!.nodes.indexOf(made), nodes.length)
  for (const [i, node] of nodes.entries()) {
    const position = keys?.[i] ?? own
    plan.set(node, { ...plan.get(node), parentIndex: { guid: parent!.guid, position } })
  }
}

/** Whether all that a step wrote stands as it did before it, but for what layout and the clock say. */
export const changesNothing = (edits: Edits): boolean =>
  [...edits.values()].every(({ before, after, laid, shift }) => {
    if (!before || !after || shift?.x || shift?.y) return false
    return Object.keys({ ...before, ...after }).every((name) => {
      const field = name as keyof NodeChange
      return (
        field === 'editInfo' || laid?.includes(field) || sameValue(bare(before[field]), bare(after[field]))
      )
    })
  })

/** Without the empty lists that a write may leave where there was none. */
function bare(value: unknown): unknown {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return value
  return Object.fromEntries(
    Object.entries(value).filter(([, part]) => !(Array.isArray(part) && !part.length)),
  )
}

/**
 * Of the layers that a step made those that others changed since, with what lies in them and what they lie in. `theirs`:
 * the only ones that count as changed by others.
 */
export function editedSince(doc: Doc, edits: Edits, theirs?: ReadonlySet<string>): Set<DocNode> {
  const made = new Map<DocNode, NodeEdit>()
  for (const [key, edit] of edits) {
    const node = edit.created && doc.node(key)
    if (node) made.set(node, edit)
  }
  const found = new Set<DocNode>()
  for (const [node, edit] of made) {
    if (found.has(node) || theirs?.has(node.key) === false || !isOthersNow(node, edit)) continue
    const tree = [node]
    for (const each of tree) {
      found.add(each)
      for (const child of each.nodes) if (!found.has(child)) tree.push(child)
    }
    for (let up = node.parent; up && made.has(up) && !found.has(up); up = up.parent) found.add(up)
  }
  return found
}

/** Nodes of a step with a value that others changed since. */
export function overwritten(doc: Doc, edits: Edits): { refs: string[]; all: boolean } {
  const refs: string[] = []
  const spared = editedSince(doc, edits)
  const made = new Set<DocNode>()
  let standing = false
  for (const [key, edit] of edits) {
    const node = doc.node(key)
    if (edit.removed) {
      if (node) refs.push(key)
      else standing = true
      continue
    }
    if (!node) {
      refs.push(key)
      continue
    }
    if (edit.created) {
      if (isOthersNow(node, edit)) refs.push(key)
      if (!spared.has(node)) made.add(node)
      continue
    }
    let changed = false
    // where a layer takes its group's corner along, only the group's place tells of it
    if (hasKeys(edit.still ?? {}) && !differs(node, edit.after!, 'transform')) standing = true
    for (const field in edit.after!) {
      if (field === 'editInfo' || edit.laid?.includes(field)) continue
      if (!differs(node, edit.after!, field) || (field === 'transform' && refitOf(node, edit, edit.after!)))
        standing = true
      else if (!followsLayout(node.rec, node.parent?.rec, edit.after!, field)) {
        changed = true
        standing ||=
          standsInPart(node, edit, field) || (field === 'transform' && !!placeBefore(node, edit, edits))
      }
      if (field === 'parentIndex' && isOnlyReordered(node, edit)) standing = true
    }
    if (changed) refs.push(key)
  }
  if (!standing) hooks.keepUsed(doc, made)
  return { refs, all: !standing && made.size === 0 }
}

/** Whether others changed only some items of a field, or other letters. */
function standsInPart({ rec }: DocNode, { before, after }: NodeEdit, field: string): boolean {
  const [was, left, now] = [before!, after!, rec].map((each) => valueIn(each, field))
  return standingItems(field, now, left, was).length > 0
}

/** Whether all that a step wrote, layout too, is as it left it. */
export function standsWhole(doc: Doc, edits: Edits): boolean {
  for (const [key, { created, after, removed }] of edits) {
    const [node, left] = [doc.node(key), created ?? after]
    if (!node || !left) {
      if (node || !removed) return false
    } else if (node.rec !== left)
      for (const field in left) if (field !== 'editInfo' && differs(node, left, field)) return false
  }
  return true
}

function differs(node: DocNode, rec: Partial<NodeChange>, field: string): boolean {
  return !sameValue(node.rec[field as keyof NodeChange], rec[field as keyof NodeChange])
}
