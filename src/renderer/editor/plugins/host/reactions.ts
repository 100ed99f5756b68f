import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { withLiveInteractions } from '../../../../shared/prototype/interactions.ts'
import {
  docInteractions,
  type FoundLayer,
  isDocShape,
  type Lookup,
  type OverlayWrite,
  reactionsFromDoc,
  reactionToDoc,
} from '../../../../shared/prototype/reactions/index.ts'
import { type PluginContext, refuse } from './context.ts'
import { ancestors, apiType, isPage, parentOf, readNode, writeFields } from './nodes.ts'

export const reactionsOf = (node: NodeRecord): unknown[] =>
  reactionsFromDoc(node.prototypeInteractions).map(({ trigger, actions }) => ({
    trigger,
    actions,
    action: actions[0],
  }))

/** What the readers of reactions ask of the open document. */
function lookupOf(it: PluginContext): Lookup {
  const { engine } = it.ed
  return {
    node(id): FoundLayer | null {
      const node = readNode(it, id, ['name', 'parentIndex'])
      if (!node) return null
      const parent = parentOf(it, node, [])
      const [top] = [node, ...ancestors(it, node)].reverse()
      return {
        id: node.guid,
        name: node.name ?? '',
        type: apiType(node) === 'GROUP' ? 'GROUP' : node.type,
        isStateGroup: node.isStateGroup === true,
        parentType: parent?.type ?? null,
        parentIsStateGroup: parent?.isStateGroup === true,
        pageId: top && isPage(top) ? top.guid : null,
      }
    },
    collection: (ref) =>
      engine
        .variableCollections({ includeRemote: true })
        .find(({ id, name, key }) => id === ref || key === ref || name === ref) ?? null,
    variable: (ref) =>
      (engine.variable(ref) ??
        engine
          .variables(null, { includeRemote: true })
          .find(({ name, key }) => name === ref || key === ref) ??
        null) as ReturnType<Lookup['variable']>,
    newId: () => engine.newGuid(),
    // what comes in the document's own form was read from it
    record: (_type, value) => value,
  }
}

export function setReactions(it: PluginContext, id: string, value: unknown): void {
  if (!Array.isArray(value)) return refuse('in setReactionsAsync: Expected an array of reactions')
  const lookup = lookupOf(it)
  const source = lookup.node(id)
  if (!source) return refuse('in setReactionsAsync: the node is not in the document')
  const errors: string[] = []
  const overlays: OverlayWrite[] = []
  const interactions = isDocShape(value)
    ? docInteractions(value, lookup, 'reactions', errors)
    : value.flatMap(
        (each, i) => reactionToDoc(each, lookup, source, `reactions[${i}]`, errors, overlays) ?? [],
      )
  if (errors.length > 0) refuse(`in setReactionsAsync: ${errors.join('; ')}`)
  const old = readNode(it, id, ['prototypeInteractions'])?.prototypeInteractions ?? []
  writeFields(it, id, { prototypeInteractions: withLiveInteractions(old, interactions) }, 'reactions')
  for (const { frame, fields } of overlays) writeFields(it, frame, fields as WrittenFields, 'reactions')
}
