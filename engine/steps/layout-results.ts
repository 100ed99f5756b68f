import {
  createComputedFieldsEntry,
  createSharedComputedFieldsEntry,
} from '../../src/shared/document/index.ts'
import { ensureSinglePrecision, IDENTITY_MATRIX, storableSize } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import type { ItemChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'
import type { Matrix } from '../layer.ts'

/** Smaller differences between a recorded position or size and the computed one aren't stored. */
const TOLERANCE = 0.001
const differsVisibly = (a: number, b: number) => Math.abs(a - b) > TOLERANCE

// lists of field names, which are shared by all edits because a step may have thousands
const [SIZE, PLACE, BOX] = [['size'], ['transform'], ['size', 'transform']]

const hasOtherTransform = (a: Matrix, b: Matrix) =>
  differsVisibly(a.m02, b.m02) ||
  differsVisibly(a.m12, b.m12) ||
  differsVisibly(a.m00, b.m00) ||
  differsVisibly(a.m01, b.m01) ||
  differsVisibly(a.m10, b.m10) ||
  differsVisibly(a.m11, b.m11)

/**
 * At the end of a write, updates the records with the positions and sizes that layout has computed. These changes are
 * added to the write's change log and marked as made by layout.
 */
export function storeLayoutResults(doc: Doc, changeLog: IndexedChangeLog) {
  for (const node of hooks.layoutResultsToStore(doc, changeLog)) {
    const { size, transform, rec } = node
    const old = node.layoutFields?.of === rec ? node.layoutFields : rec
    const { size: was, transform: m } = old
    const resized = size !== was && (!was || differsVisibly(was.x, size.x) || differsVisibly(was.y, size.y))
    const place = doc.toRecordedTransform(transform, node)
    const shoved = place !== m && (!m || hasOtherTransform(m, place))
    if (!resized && !shoved) continue
    let notes = changeLog.get(node)
    const sized = resized && !(notes && 'size' in notes.before)
    const placed = shoved && !(notes && 'transform' in notes.before)
    const laid = sized ? (placed ? BOX : SIZE) : placed ? PLACE : undefined
    if (!notes) {
      const before = !sized ? { transform: m } : placed ? { size: was, transform: m } : { size: was }
      changeLog.set(node, (notes = { before, laid }))
    } else {
      if (sized && !notes.created) notes.before.size = was
      if (placed && !notes.created) notes.before.transform = m
      notes.laid = laid
    }
    doc.storeLayoutResult(
      node,
      resized ? storableSize(size) : null,
      shoved ? ensureSinglePrecision(place) : null,
    )
    if (place !== transform) doc.applyLayoutResult(node, { transform })
  }
  // storing the results has marked the nodes as changed, but their layout is up to date
  doc.pendingForLayout.clear()
}

/**
 * Whether a write changes only the recorded positions of groups, while all layers stay where they are. This happens
 * when the user moves the only layer of a group in an auto layout, which then moves the group back.
 */
export function movesNoLayerOnPage(doc: Doc, changeLog: IndexedChangeLog): boolean {
  const groups = doc.groupOffsetsBefore
  const stays = (node: DocNode) => {
    const { before = {} } = changeLog.get(node) ?? {}
    const { transform = IDENTITY_MATRIX } = 'transform' in before ? before : node.rec
    return !hasOtherTransform(doc.toVisibleTransform(transform, node, true), node.transform)
  }
  if (groups.size === 0 || ![...groups.keys()].every(stays)) return false
  for (const [node, { created, removed, before }] of changeLog) {
    if (created || removed || !(groups.has(node) || (node.parent && groups.has(node.parent)))) return false
    for (const field in before) if (field !== 'transform') return false
  }
  return [...groups.keys()].every(({ nodes }) => nodes.every(stays))
}

/**
 * Returns the entries of a step's message that say which fields only layout changed. Positions in an auto layout are
 * omitted. They are the most frequent, and follow from the order of the layers.
 */
export function describeLayoutChanges(changeLog: IndexedChangeLog): ItemChange[] {
  const told: ItemChange[] = []
  const alike = new Map<string[], string[]>()
  changeLog.forEach(({ created, removed, before, laid, shift, put }, node) => {
    if (!(laid || shift) || created || removed) return
    const sized = !!laid?.includes('size') && 'size' in before
    const placed = !!laid?.includes('transform') && 'transform' in before && !isPositionedByAutoLayout(node)
    if (!(sized || placed || shift)) return
    const fields = sized ? (placed ? BOX : SIZE) : placed ? PLACE : []
    if (!shift) {
      const layers = alike.get(fields)
      if (layers) layers.push(node.key)
      else alike.set(fields, [node.key])
      return
    }
    const known = new Set(put)
    const along = node.nodes.flatMap((child) =>
      setsPosition(child, changeLog) || known.has(child.key) ? [] : child.key,
    )
    told.push(createComputedFieldsEntry(node.guid, { fields, fit: shift, put, along }))
  })
  for (const [fields, layers] of alike) told.push(createSharedComputedFieldsEntry(fields, layers))
  return told
}

/** Whether the write itself set a node's position. */
const setsPosition = (node: DocNode, trace: IndexedChangeLog) => {
  const { created, before = {} } = trace.get(node) ?? {}
  return created || 'transform' in before
}

const isPositionedByAutoLayout = ({ rec, parent }: DocNode) =>
  isInFlow(rec as SizingNode, parent?.rec as SizingNode)
