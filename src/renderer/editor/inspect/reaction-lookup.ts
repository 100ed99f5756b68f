/*
 * Answers the questions that the parser of prototype interactions asks about layers, variable
 * collections and variables, by reading the engine on each call. Nothing is cached, so an answer
 * reflects the document at that moment. References may be ids, keys or names, and whatever can't
 * be found is returned as null.
 */
import type { Engine, NodeRecord } from '../../../../engine/index.ts'
import { isGroup } from '../../../shared/document/layer-kinds.ts'
import type { DocumentLookup, FoundLayer } from '../../../shared/prototype/reactions/index.ts'

type Reads = Pick<Engine, 'readNode' | 'variableCollections' | 'variable' | 'variables' | 'newGuid'>

const FIELDS = ['name', 'parentIndex', 'isStateGroup', 'resizeToFit']
const MAX_DEPTH = 400

/**
 * Lets the parser of prototype interactions read the open document. `record` validates values that are already in the
 * document's own format.
 */
export function createReactionLookup(
  engine: Reads,
  record: DocumentLookup['record'] = (_type, value) => value,
): DocumentLookup {
  const read = (id: string | undefined) => (id ? engine.readNode(id, { fields: FIELDS }) : null)
  const parentOf = ({ parentIndex }: NodeRecord) => read(parentIndex?.guid)
  return {
    node(id): FoundLayer | null {
      const node = read(id)
      if (!node) return null
      const parent = parentOf(node)
      let top: NodeRecord | null = node
      // Climbs to the page that contains the layer; a page is its own result. The step limit ends
      // the loop even if the parents form a cycle, and `pageId` is then null.
      for (let depth = 0; top && top.type !== 'CANVAS' && depth < MAX_DEPTH; depth++) top = parentOf(top)
      return {
        id: node.guid,
        name: node.name ?? '',
        type: isGroup(node) ? 'GROUP' : node.type,
        isStateGroup: node.isStateGroup === true,
        parentType: parent?.type ?? null,
        parentIsStateGroup: parent?.isStateGroup === true,
        pageId: top?.type === 'CANVAS' ? top.guid : null,
      }
    },
    collection: (ref) =>
      engine
        .variableCollections({ includeRemote: true })
        .find(({ id, name, key }) => id === ref || key === ref || name === ref) ?? null,
    // The direct lookup comes first, so the full list, including library variables, is searched by
    // name or key only if that finds nothing.
    variable: (ref) =>
      (engine.variable(ref) ??
        engine
          .variables(null, { includeRemote: true })
          .find(({ name, key }) => name === ref || key === ref) ??
        null) as ReturnType<DocumentLookup['variable']>,
    newId: () => engine.newGuid(),
    record,
  }
}
