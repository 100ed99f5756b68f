import { type DocNode, MOST_NESTED } from '../doc/node.ts'
import { type Main, mainRecord } from './mains.ts'

/**
 * Whether a component can't be nested in another one, because documents would then exceed the maximum nesting depth.
 */
export function isDeepest(main: Main): boolean {
  const { holds, shelf } = main
  // fast check: the depth can't exceed the number of components inside
  if (holds.size + 1 < MOST_NESTED) return false
  const heldBy = (node: DocNode) => mainRecord(node, shelf.doc).holds
  const rows = new Map<DocNode, number>()
  // sorting by the number of nested components puts inner components before those that contain them
  const rowOf = (inner: ReadonlySet<DocNode>) => {
    let longest = 0
    for (const node of inner) longest = Math.max(longest, rows.get(node) ?? 0)
    return longest + 1
  }
  const lowestFirst = [...holds].sort((a, b) => heldBy(a).size - heldBy(b).size)
  for (const node of lowestFirst) rows.set(node, rowOf(heldBy(node)))
  return rowOf(holds) >= MOST_NESTED
}
