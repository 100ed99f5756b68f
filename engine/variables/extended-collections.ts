import type { VariableSetMode } from '../../src/shared/schema/index.ts'
import { sortModes } from '../../src/shared/variables/records.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import { isNotDeleted } from './asset-lists.ts'
import { assetRegistryOf } from './asset-registry.ts'

export const sameId = (a: unknown, b: unknown) => idText(a) === idText(b)

/** Returns the collections that directly extend a collection. */
export function collectionsExtending(doc: Doc, { key }: DocNode): DocNode[] {
  const registry = assetRegistryOf(doc)
  return registry
    .nodesUsing(key)
    .filter(
      (node) =>
        node.rec.type === 'VARIABLE_SET' &&
        isNotDeleted(node) &&
        registry.collection(node.key)?.parent === key,
    )
}

/**
 * Updates an extended collection's modes to match its parent's: adds new modes and takes over names and order. A mode
 * that was deleted in the parent stays in the extension, after the others.
 */
export function updateInheritedModes(engine: EngineInstance, extension: DocNode, parent: DocNode) {
  const own = extension.rec.variableSetModes ?? []
  const followed = sortModes(parent.rec.variableSetModes).map((mode): VariableSetMode => {
    const known = own.find((each) => sameId(each.parentModeId, mode.id))
    return {
      ...(known ?? {
        id: engine.doc.newGuid(),
        parentVariableSetId: { guid: parent.guid },
        parentModeId: mode.id,
      }),
      name: mode.name,
      sortPosition: mode.sortPosition,
    }
  })
  const last = followed.at(-1)?.sortPosition ?? ''
  const orphans = own
    .filter((mode) => !followed.some((each) => sameId(each.id, mode.id)))
    .map((mode, i) => ({ ...mode, sortPosition: `${last}~${String.fromCharCode(33 + i)}` }))
  engine.steps.write!.set(extension, { variableSetModes: [...followed, ...orphans] })
  engine.updateDerivedState()
  for (const next of collectionsExtending(engine.doc, extension))
    updateInheritedModes(engine, next, extension)
}
