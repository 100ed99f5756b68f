import { allLaidBy, laidBy } from '../../src/shared/document/index.ts'
import { exactMatrix, exactSize, IDENTITY } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import type { ItemChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'
import type { Matrix } from '../layer.ts'

/** Smaller differences between a record and its layout aren't worth a write. */
const TOLERANCE = 0.001
const far = (a: number, b: number) => Math.abs(a - b) > TOLERANCE

// shared by the thousands of edits that one step may have
const [SIZE, PLACE, BOX] = [['size'], ['transform'], ['size', 'transform']]

const isElsewhere = (a: Matrix, b: Matrix) =>
  far(a.m02, b.m02) ||
  far(a.m12, b.m12) ||
  far(a.m00, b.m00) ||
  far(a.m01, b.m01) ||
  far(a.m10, b.m10) ||
  far(a.m11, b.m11)

/** Copies what layout changed, starting from what the step wrote, into the records, and notes that it was layout. */
export function storeLayout(doc: Doc, trace: Trace) {
  for (const node of hooks.stored(doc, trace)) {
    const { size, transform, rec } = node
    const old = node.boxed?.of === rec ? node.boxed : rec
    const { size: was, transform: m } = old
    const resized = size !== was && (!was || far(was.x, size.x) || far(was.y, size.y))
    const place = doc.recorded(transform, node)
    const shoved = place !== m && (!m || isElsewhere(m, place))
    if (!resized && !shoved) continue
    let notes = trace.get(node)
    const sized = resized && !(notes && 'size' in notes.before)
    const placed = shoved && !(notes && 'transform' in notes.before)
    const laid = sized ? (placed ? BOX : SIZE) : placed ? PLACE : undefined
    if (!notes) {
      const before = !sized ? { transform: m } : placed ? { size: was, transform: m } : { size: was }
      trace.set(node, (notes = { before, laid }))
    } else {
      if (sized && !notes.created) notes.before.size = was
      if (placed && !notes.created) notes.before.transform = m
      notes.laid = laid
    }
    doc.keepLaid(node, resized ? exactSize(size) : null, shoved ? exactMatrix(place) : null)
    if (place !== transform) doc.place(node, { transform })
  }
  // the layout that these values came from is done
  doc.marked.clear()
}

/**
 * Whether a step only gives groups another beginning, and all lies where it lay: so it is when the only layer of a group in
 * a row is moved, since the row puts the group back.
 */
export function movesNothing(doc: Doc, trace: Trace): boolean {
  const groups = doc.fitsBefore
  const stays = (node: DocNode) => {
    const { before = {} } = trace.get(node) ?? {}
    const { transform = IDENTITY } = 'transform' in before ? before : node.rec
    return !isElsewhere(doc.seen(transform, node, true), node.transform)
  }
  if (groups.size === 0 || ![...groups.keys()].every(stays)) return false
  for (const [node, { created, removed, before }] of trace) {
    if (created || removed || !(groups.has(node) || (node.parent && groups.has(node.parent)))) return false
    for (const field in before) if (field !== 'transform') return false
  }
  return [...groups.keys()].every(({ nodes }) => nodes.every(stays))
}

/** Tells which of a step's fields only layout wrote. The places in a flow follow from the order there: they are most. */
export function laidIn(trace: Trace): ItemChange[] {
  const told: ItemChange[] = []
  const alike = new Map<string[], string[]>()
  trace.forEach(({ created, removed, before, laid, shift, put }, node) => {
    if (!(laid || shift) || created || removed) return
    const sized = !!laid?.includes('size') && 'size' in before
    const placed = !!laid?.includes('transform') && 'transform' in before && !isInRow(node)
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
      isSaid(child, trace) || known.has(child.key) ? [] : child.key,
    )
    told.push(laidBy(node.guid, { fields, fit: shift, put, along }))
  })
  for (const [fields, layers] of alike) told.push(allLaidBy(fields, layers))
  return told
}

const isSaid = (node: DocNode, trace: Trace) => {
  const { created, before = {} } = trace.get(node) ?? {}
  return created || 'transform' in before
}

const isInRow = ({ rec, parent }: DocNode) => isInFlow(rec as SizingNode, parent?.rec as SizingNode)
