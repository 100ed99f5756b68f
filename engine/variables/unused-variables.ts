import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import { assetRegistryOf } from './asset-registry.ts'

/**
 * Returns the ID of the variable whose values this node overrides in an extended collection. Returns null if the node
 * isn't such an override.
 */
const overriddenVariableOf = (node: DocNode) => idText(node.rec.overriddenVariableId?.guid)

/**
 * Returns those of the given variables that layers, styles, instances, interactions or other variables use. Two given
 * variables that are used only by each other count as unused, so that both can be deleted together.
 */
export function variablesUsedElsewhere(doc: Doc, variables: readonly DocNode[]): Set<DocNode> {
  const registry = assetRegistryOf(doc)
  const going = new Set(variables)
  const used = new Set<DocNode>()
  for (let more = true; more; ) {
    more = false
    for (const variable of going) {
      if (used.has(variable)) continue
      for (const user of registry.nodesUsing(variable.key)) {
        // An override in an extended collection counts as part of the variable it overrides
        const own = overriddenVariableOf(user)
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

/**
 * Deletes variables. Those still in use are only marked as deleted and keep providing their values. Returns the
 * variables still in use.
 */
export function deleteOrSoftDeleteVariables(
  engine: EngineInstance,
  variables: readonly DocNode[],
): DocNode[] {
  const write = engine.steps.write!
  const registry = assetRegistryOf(engine.doc)
  const used = variablesUsedElsewhere(engine.doc, variables)
  for (const variable of variables) {
    if (used.has(variable)) {
      write.set(variable, { isSoftDeleted: true })
      continue
    }
    for (const user of registry.nodesUsing(variable.key))
      if (overriddenVariableOf(user) === variable.key) write.remove(user)
    write.remove(variable)
  }
  return [...used]
}
