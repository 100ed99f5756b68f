import type { Doc } from '../doc/doc.ts'
import { exactMatrix, exactSize, invert, multiply } from '../doc/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'

/** Smaller differences between a record and its layout aren't worth a write. */
const TOLERANCE = 0.001
const far = (a: number, b: number) => Math.abs(a - b) > TOLERANCE

// shared by the thousands of edits that one step may have
const [SIZE, PLACE, BOX] = [['size'], ['transform'], ['size', 'transform']]

/** Copies what layout changed, starting from what the step wrote, into the records, and notes that it was layout. */
export function storeLayout(doc: Doc, trace: Trace) {
  for (const each of hooks.stored(doc, trace)) {
    const node = each as DocNode
    const { size, transform, rec: old } = node
    const resized = !old.size || far(old.size.x, size.x) || far(old.size.y, size.y)
    const m = old.transform
    const shoved =
      !m ||
      far(m.m02, transform.m02) ||
      far(m.m12, transform.m12) ||
      far(m.m00, transform.m00) ||
      far(m.m01, transform.m01) ||
      far(m.m10, transform.m10) ||
      far(m.m11, transform.m11)
    if (!resized && !shoved) continue
    let notes = trace.get(node)
    const sized = resized && !(notes && 'size' in notes.before)
    const moved = shoved && !(notes && 'transform' in notes.before)
    if (!notes) {
      notes = { before: moved && !sized ? { transform: m } : {}, laid: undefined }
      trace.set(node, notes)
    }
    notes.laid = sized ? (moved ? BOX : SIZE) : moved ? PLACE : undefined
    if (shoved && m && (old.resizeToFit || old.type === 'GROUP')) {
      const shift = multiply(invert(m), transform)
      notes.shift = { x: shift.m02, y: shift.m12 }
    }
    doc.keepLaid(node, resized ? exactSize(size) : null, shoved ? exactMatrix(transform) : null, notes)
  }
  // the layout that these values came from is done
  doc.marked.clear()
}
