import { type DocNode, MAX_NESTING } from '../doc/node.ts'
import { type ComponentData, componentDataOf } from './main-components.ts'

/**
 * Whether a component can't be nested in another one, because documents would then exceed the maximum nesting depth.
 */
export function isTooDeepToNest(main: ComponentData): boolean {
  const { nestedComponents, registry } = main
  // fast check: the depth can't exceed the number of components inside
  if (nestedComponents.size + 1 < MAX_NESTING) return false
  const heldBy = (node: DocNode) => componentDataOf(node, registry.doc).nestedComponents
  const rows = new Map<DocNode, number>()
  // sorting by the number of nested components puts inner components before the components that contain them
  const rowOf = (inner: ReadonlySet<DocNode>) => {
    let longest = 0
    for (const node of inner) longest = Math.max(longest, rows.get(node) ?? 0)
    return longest + 1
  }
  const lowestFirst = [...nestedComponents].sort((a, b) => heldBy(a).size - heldBy(b).size)
  for (const node of lowestFirst) rows.set(node, rowOf(heldBy(node)))
  return rowOf(nestedComponents) >= MAX_NESTING
}
