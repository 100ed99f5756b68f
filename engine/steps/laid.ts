import { isGroup } from '../../src/shared/document/kinds.ts'
import { exactMatrix, exactSize, invert, moved, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'
import type { Matrix } from '../layer.ts'
import { depthOf } from './change.ts'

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
  const groups: [DocNode, Matrix][] = []
  for (const node of hooks.stored(doc, trace)) {
    const { size, transform, rec } = node
    const old = node.boxed?.of === rec ? node.boxed : rec
    const { size: was, transform: m } = old
    const resized = size !== was && (!was || far(was.x, size.x) || far(was.y, size.y))
    const shoved = transform !== m && (!m || isElsewhere(m, transform))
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
    if (shoved && m && isGroup(old)) groups.push([node, m])
    if (shoved && doc.fits.size) doc.fits.delete(node)
    doc.keepLaid(node, resized ? exactSize(size) : null, shoved ? exactMatrix(transform) : null)
  }
  // one's place counts from the corner of the one around, which may have moved, too
  if (groups.length > 1) groups.sort(([a], [b]) => depthOf(a) - depthOf(b))
  for (const [group, was] of groups) {
    const { x, y } = (group.parent && trace.get(group.parent)?.shift) ?? { x: 0, y: 0 }
    const shift = multiply(invert(was), moved(group.transform, x, y))
    trace.get(group)!.shift = { x: shift.m02, y: shift.m12 }
  }
  // the layout that these values came from is done
  doc.marked.clear()
}
