import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import { shelfOf } from './shelf.ts'

/** The variable that a node gives an extension's values; null for other nodes. */
const overriddenBy = (node: DocNode) => idText(node.rec.overriddenVariableId?.guid)

/**
 * Those of some variables that something refers to: layers, styles, instances, interactions, or other variables that
 * stay. What only hangs on variables that go too doesn't count.
 */
export function usedAmong(doc: Doc, variables: readonly DocNode[]): Set<DocNode> {
  const shelf = shelfOf(doc)
  const going = new Set(variables)
  const used = new Set<DocNode>()
  for (let more = true; more; ) {
    more = false
    for (const variable of going) {
      if (used.has(variable)) continue
      for (const user of shelf.users(variable.key)) {
        // an extension's values are part of the variable they stand for
        const own = overriddenBy(user)
        const holder = own ? doc.node(own) : user
        if (!holder || holder === variable || (going.has(holder) && !used.has(holder))) continue
        used.add(variable)
        more = true
        break
      }
    }
  }
  return used
}

/** Unused variables go; the others are hidden away and go on driving what they drive. Answers those that stayed. */
export function removeVariables(it: EngineInstance, variables: readonly DocNode[]): DocNode[] {
  const write = it.steps.write!
  const shelf = shelfOf(it.doc)
  const used = usedAmong(it.doc, variables)
  for (const variable of variables) {
    if (used.has(variable)) {
      write.set(variable, { isSoftDeleted: true })
      continue
    }
    for (const user of shelf.users(variable.key)) if (overriddenBy(user) === variable.key) write.remove(user)
    write.remove(variable)
  }
  return [...used]
}
