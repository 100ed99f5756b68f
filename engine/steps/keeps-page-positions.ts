import { isNearlySameTransform } from '../../src/shared/document/index.ts'
import { IDENTITY_MATRIX, multiply } from '../../src/shared/geometry/matrix.ts'
import { type GUID, guidKey, type Matrix, type NodeChange } from '../../src/shared/schema/index.ts'
import { type DocNode, MAX_ANCESTORS } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { hasOtherParent } from './changed-since-step.ts'

/**
 * Whether a step moves layers to another parent but leaves all of them at the same position on the page, as framing and
 * ungrouping do. Its message then says so. If another user moves one of the layers at the same time, only that user's
 * position counts.
 */
export function reparentsInPlace(changeLog: IndexedChangeLog): boolean {
  let [isTaken, isMoved] = [false, false]
  changeLog.forEach(({ created, removed, before, actualPagePosition }, node) => {
    if (created || removed) return
    if (actualPagePosition || (before.parentIndex && hasOtherParent(before, node.rec))) isTaken = true
  })
  if (!isTaken) return false
  changeLog.forEach(({ created, removed, before, actualPagePosition }, node) => {
    if (isMoved || created || removed || !('transform' in before || 'parentIndex' in before)) return
    // compares the recorded position, because the visible corner of a group depends on its contents
    const place = node.doc.toRecordedTransform(node.doc.pageMatrix(node), node, null)
    isMoved = !isNearlySameTransform(actualPagePosition ?? pagePositionBeforeWrite(node, changeLog), place)
  })
  return !isMoved
}

/** Returns where a layer was on its page before a step. */
function pagePositionBeforeWrite(node: DocNode, changeLog: IndexedChangeLog): Matrix {
  let place = IDENTITY_MATRIX
  let at: DocNode | null = node
  for (let depth = 0; at && at.type !== 'CANVAS' && depth < MAX_ANCESTORS; depth++) {
    const rec: NodeChange = at.rec
    // only two fields of the old record are read, as creating thousands of whole records would be slow
    const before: Partial<NodeChange> = changeLog.get(at)?.before ?? {}
    const transform = 'transform' in before ? before.transform : rec.transform
    const parentIndex = 'parentIndex' in before ? before.parentIndex : rec.parentIndex
    place = multiply(transform ?? IDENTITY_MATRIX, place)
    const around: GUID | undefined = parentIndex?.guid
    at = around ? (at.doc.node(around) ?? at.doc.removed(guidKey(around))) : null
  }
  return place
}
