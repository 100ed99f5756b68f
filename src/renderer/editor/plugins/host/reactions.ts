/*
 * Converts a node's stored prototype interactions to the reactions plugins see, and back. When
 * writing, the converters collect problems and overlay settings in arrays passed to them. The
 * document is changed only if there are no problems: first the node's interactions, then the
 * frames whose overlay settings were collected.
 */
import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { replaceLiveInteractions } from '../../../../shared/prototype/interactions.ts'
import {
  interactionsToReactions,
  isDocShape,
  type OverlaySettingsWrite,
  parseDocumentInteractions,
  reactionsToInteractions,
} from '../../../../shared/prototype/reactions/index.ts'
import { createReactionLookup } from '../../inspect/reaction-lookup.ts'
import { type PluginContext, refuse } from './context.ts'
import { readNode, writeFields } from './nodes.ts'

/**
 * `action` repeats the first entry of `actions`, and is undefined if there is none.
 */
export const reactionsToApi = (node: NodeRecord): unknown[] =>
  interactionsToReactions(node.prototypeInteractions).map(({ trigger, actions }) => ({
    trigger,
    actions,
    action: actions[0],
  }))

export function setReactions(context: PluginContext, nodeId: string, value: unknown): void {
  if (!Array.isArray(value)) return refuse('in setReactionsAsync: Expected an array of reactions')
  const lookup = createReactionLookup(context.ed.engine)
  const source = lookup.node(nodeId)
  if (!source) return refuse('in setReactionsAsync: the node is not in the document')
  const old = readNode(context, nodeId, ['prototypeInteractions'])?.prototypeInteractions ?? []
  const errors: string[] = []
  const overlays: OverlaySettingsWrite[] = []
  // Values in document form are parsed without `overlays`, so the loop at the end has nothing to
  // write for them.
  const interactions = isDocShape(value)
    ? parseDocumentInteractions(value, lookup, 'reactions', errors)
    : reactionsToInteractions(value, old, lookup, source, 'reactions', errors, overlays)
  if (errors.length > 0) refuse(`in setReactionsAsync: ${errors.join('; ')}`)
  writeFields(
    context,
    nodeId,
    { prototypeInteractions: replaceLiveInteractions(old, interactions) },
    'reactions',
  )
  for (const { frame, fields } of overlays) writeFields(context, frame, fields as WrittenFields, 'reactions')
}
