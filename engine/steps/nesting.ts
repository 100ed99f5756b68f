import { type DocNode, MOST_NESTED } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { ancestorsOf, depthOf } from './change.ts'

/** Whether a write puts layers deeper than documents may go. Where they lay so deep before, they may come up. */
export function nestsDeeper(trace: Trace): boolean {
  let deeper = false
  // siblings come together
  let parent: DocNode | null = null
  let depth = 0
  trace.forEach(({ created, removed, before }, node) => {
    // what lies on no page may lie in a circle
    if (deeper || removed || !node.page || !(created || 'parentIndex' in before)) return
    if (node.parent !== parent || !parent) {
      parent = node.parent
      depth = levelIn(depthOf(node))
    }
    // what was made lists each of its layers itself
    if (created) deeper = depth > MOST_NESTED
    else if (depth + heightOf(node, MOST_NESTED - depth) > MOST_NESTED)
      deeper = depth > levelIn(ancestorsOf(node, trace).length)
  })
  return deeper
}

/** The document and the page count as none. */
const levelIn = (parents: number) => parents - 1

/** How many levels lie in a node; no more are counted than one above `most`. */
function heightOf(node: DocNode, most: number): number {
  if (node.packed && node.unread!.heightOf(node.index) <= most) return 0
  let height = 0
  for (let level = node.nodes; level.length && height <= most; height++) {
    const next: DocNode[] = []
    for (const { nodes } of level) for (const child of nodes) next.push(child)
    level = next
  }
  return height
}
