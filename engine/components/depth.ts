import { type DocNode, MOST_NESTED } from '../doc/node.ts'
import { type Main, mainRecord } from './mains.ts'

/** Whether whatever shows this component would lie over more components in one another than documents may have. */
export function isDeepest(main: Main): boolean {
  const { holds, shelf } = main
  // a row of components is no longer than all that it holds
  if (holds.size + 1 < MOST_NESTED) return false
  const heldBy = (node: DocNode) => mainRecord(node, shelf.doc).holds
  const rows = new Map<DocNode, number>()
  // what a component holds comes before it: that holds less
  const rowOf = (inner: ReadonlySet<DocNode>) => {
    let longest = 0
    for (const node of inner) longest = Math.max(longest, rows.get(node) ?? 0)
    return longest + 1
  }
  const lowestFirst = [...holds].sort((a, b) => heldBy(a).size - heldBy(b).size)
  for (const node of lowestFirst) rows.set(node, rowOf(heldBy(node)))
  return rowOf(holds) >= MOST_NESTED
}
