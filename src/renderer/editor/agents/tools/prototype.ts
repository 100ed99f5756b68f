import type { NodeRecord } from '../../../../../engine/index.ts'
import { convertFromAgents, keepUnseenParts } from '../../../../shared/agents/schema/index.ts'
import { validateList } from '../../../../shared/agents/schema/limits.ts'
import {
  interactionsToReactions,
  isDocShape,
  type OverlaySettingsWrite,
  parseDocumentInteractions,
  reactionsToInteractions,
} from '../../../../shared/prototype/reactions/index.ts'
import type { EnginePrototypeInteraction } from '../../../../shared/schema/index.ts'
import { createReactionLookup } from '../../inspect/reaction-lookup.ts'
import type { ToolEnv } from '../calls/tool-env.ts'

type Engine = ToolEnv['ed']['engine']

/**
 * Converts a layer's prototype interactions from the agent's form into the form that the document stores. A `value` of
 * null removes all interactions. If the returned `value` is missing, `errors` contains the reason.
 */
export function parseInteractions(
  engine: Engine,
  value: unknown,
  { guid, prototypeInteractions: old = [] }: NodeRecord,
  errors: string[],
): { value?: EnginePrototypeInteraction[] | null; overlays: OverlaySettingsWrite[] } {
  const path = 'prototypeInteractions'
  const overlays: OverlaySettingsWrite[] = []
  if (value === null || (Array.isArray(value) && value.length === 0)) return { value: null, overlays }
  const wanted = 'a list of Reactions [{trigger, actions}] (or use add_interaction)'
  const list = validateList('PrototypeInteraction', value, path, errors, wanted)
  if (!list) return { overlays }
  const lookup = createReactionLookup(engine, (type, given, at, problems) =>
    convertFromAgents(type, false, given, at, problems),
  )
  const before = errors.length
  if (isDocShape(list)) {
    const interactions = parseDocumentInteractions(list, lookup, path, errors)
    return errors.length > before
      ? { overlays }
      : { value: keepUnseenParts(path, old, interactions) as EnginePrototypeInteraction[], overlays }
  }
  const source = lookup.node(guid)
  if (!source) return { overlays }
  const interactions = reactionsToInteractions(list, old, lookup, source, path, errors, overlays)
  if (errors.length === before) return { value: interactions, overlays }
  // Reject the whole list. If an interaction were only partly understood, the prototype would do something else than
  // the agent intended.
  errors.push(`${path}: add_interaction takes one interaction in the same shape (describe_schema Reaction)`)
  return { overlays: [] }
}

/** Returns the starting points of a page's prototype, in the order in which the list of flows shows them. */
export function describeFlows(nodes: readonly NodeRecord[]) {
  const flows = nodes.flatMap(({ guid, name = '', prototypeStartingPoint: flow }) =>
    flow ? [{ nodeId: guid, nodeName: name, flow }] : [],
  )
  const place = ({ flow }: (typeof flows)[number]) => flow.position ?? ''
  return flows
    .sort((a, b) => (place(a) < place(b) ? -1 : place(a) > place(b) ? 1 : 0))
    .map(({ nodeId, nodeName, flow: { name = '', description } }) => ({
      nodeId,
      frame: nodeName,
      name,
      ...(description && { description }),
    }))
}

/** Returns the interactions of all layers that have some. */
export const describeInteractions = (nodes: readonly NodeRecord[]) =>
  nodes.flatMap(({ guid, name = '', prototypeInteractions }) => {
    const reactions = interactionsToReactions(prototypeInteractions)
    return reactions.length > 0 ? [{ nodeId: guid, name, reactions }] : []
  })
