import { isNear } from '../../src/shared/document/index.ts'
import { IDENTITY, multiply } from '../../src/shared/geometry/matrix.ts'
import { type GUID, guidKey, type Matrix, type NodeChange } from '../../src/shared/schema/index.ts'
import { type DocNode, MAX_DEPTH } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { isElsewhere } from './others.ts'

/**
 * Whether a step puts layers into something else and leaves all of them where they are on the page, as framing and
 * ungrouping do. Whoever moves one of them at the same moment is the only one who does.
 */
export function leavesStill(trace: Trace): boolean {
  let [isTaken, isMoved] = [false, false]
  trace.forEach(({ created, removed, before }, node) => {
    if (!created && !removed && before.parentIndex && isElsewhere(before, node.rec)) isTaken = true
  })
  if (!isTaken) return false
  trace.forEach(({ created, removed, before }, node) => {
    if (isMoved || created || removed || !('transform' in before || 'parentIndex' in before)) return
    // what a group's record says stays, wherever that begins
    const place = node.doc.recorded(node.doc.pageMatrix(node), node, null)
    isMoved = !isNear(placeBefore(node, trace), place)
  })
  return !isMoved
}

/** Where a layer lay on its page before a step. */
function placeBefore(node: DocNode, trace: Trace): Matrix {
  let place = IDENTITY
  let at: DocNode | null = node
  for (let depth = 0; at && at.type !== 'CANVAS' && depth < MAX_DEPTH; depth++) {
    const rec: NodeChange = at.rec
    // not the whole record as it was: this is asked for each of thousands
    const before: Partial<NodeChange> = trace.get(at)?.before ?? {}
    const transform = 'transform' in before ? before.transform : rec.transform
    const parentIndex = 'parentIndex' in before ? before.parentIndex : rec.parentIndex
    place = multiply(transform ?? IDENTITY, place)
    const around: GUID | undefined = parentIndex?.guid
    at = around ? (at.doc.node(around) ?? at.doc.removed(guidKey(around))) : null
  }
  return place
}
