/*
 * Adds, changes and removes the interactions of layers. The add and update tools convert their
 * arguments into stored interactions, collect the errors on the way, and refuse the call before
 * anything is written. Writes go through `writeInteractions`, which takes a layer's complete list
 * of live interactions, so each tool reads the current list, derives a new one and passes it
 * whole. The answer is then read back from the engine.
 */
import { E_READONLY, OK, type Status, type WrittenFields } from '../../../../../../engine/index.ts'
import { convertFromAgents } from '../../../../../shared/agents/schema/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { applyPartialWrite } from '../../../../../shared/document/partial-writes.ts'
import { liveInteractions, replaceLiveInteractions } from '../../../../../shared/prototype/interactions.ts'
import {
  type DocumentLookup,
  type FoundLayer,
  interactionsToReactions,
  type OverlaySettingsWrite,
  reactionToInteraction,
  roundTripInteraction,
} from '../../../../../shared/prototype/reactions/index.ts'
import type { EnginePrototypeInteraction } from '../../../../../shared/schema/index.ts'
import {
  normalizeLayerId,
  rejectCall,
  requireNamedLayerIds,
  type ToolEnv,
} from '../../../agents/calls/tool-env.ts'
import { createReactionLookup } from '../../../inspect/reaction-lookup.ts'

type Args = Readonly<Record<string, unknown>>
type Interaction = EnginePrototypeInteraction

export const createDocumentLookup = ({ ed }: ToolEnv): DocumentLookup =>
  createReactionLookup(ed.engine, (type, given, at, problems) =>
    convertFromAgents(type, false, given, at, problems),
  )

/**
 * Returns the layer with the given id. Refuses ids that don't exist, and pages, because only layers can have
 * interactions.
 */
export function requireSourceLayer(lookup: DocumentLookup, layerId: unknown): FoundLayer {
  // `JSON.stringify(undefined)` gives undefined rather than text, so a missing id is reported as
  // null.
  const found =
    lookup.node(normalizeLayerId(layerId)) ??
    rejectCall(
      `nodeId: no layer ${JSON.stringify(layerId ?? null)} in this file (get_metadata / get_prototype list ids).`,
    )
  if (found.type === 'CANVAS' || found.type === 'DOCUMENT')
    rejectCall(`nodeId: ${found.name} is a page — interactions go on layers (a frame, a button …).`)
  return found
}

const storedInteractionsOf = ({ ed }: ToolEnv, id: string): Interaction[] =>
  ed.engine.readNode(id, { fields: ['prototypeInteractions'] })?.prototypeInteractions ?? []

const refusalReason = (status: Status) =>
  `status ${status}${status === E_READONLY ? ': read-only — a library copy' : ''}`

/**
 * Replaces a layer's interactions, and applies the settings of overlays that they open. Must be called within
 * `env.write`, which reverts all changes if one of them is refused.
 */
function writeInteractions(
  env: ToolEnv,
  layerId: string,
  newInteractions: readonly Interaction[],
  overlaySettings: readonly OverlaySettingsWrite[] = [],
) {
  const { engine } = env.ed
  // Callers pass live interactions only, so the stored list is read again here and
  // `replaceLiveInteractions` combines the two. Passing `newInteractions` straight to the engine
  // would skip that step.
  const prototypeInteractions = replaceLiveInteractions(storedInteractionsOf(env, layerId), newInteractions)
  const status = engine.setProps([layerId], { prototypeInteractions } as WrittenFields)
  if (status !== OK) rejectCall(`The engine refused the interactions (${refusalReason(status)}).`)
  // These settings belong to the overlay frames and not to the layer with the interaction, so each
  // frame needs a write of its own.
  for (const { frame, fields } of overlaySettings) {
    const written = engine.setProps([frame], fields as WrittenFields)
    if (written !== OK)
      rejectCall(`The engine refused the overlay settings on ${frame} (${refusalReason(written)}).`)
  }
}

/**
 * Refuses the request if there are errors. Each error starts with the path to the wrong argument, whose leading dot is
 * removed.
 */
const refuseIfErrors = (errors: readonly string[]) => {
  if (errors.length > 0) rejectCall(errors.map((error) => error.replace(/^\./, '')).join('; '))
}

function interactionsResult(env: ToolEnv, layerIds: readonly string[]): ToolResult {
  const nodes = env.ed.engine
    .readNodes(layerIds, { fields: ['name', 'prototypeInteractions'] })
    .map(({ guid, name = '', prototypeInteractions }) => ({
      nodeId: guid,
      name,
      reactions: interactionsToReactions(prototypeInteractions),
    }))
  return { ...createTextResult({ nodes }), touched: layerIds }
}

export function addInteractionTool(env: ToolEnv, args: Args): ToolResult {
  // A layer that is named twice must count once: the loop below reads the stored list anew on each
  // pass, so a repeated id would get the interaction twice.
  const ids = [...new Set(requireNamedLayerIds(env, args, 'add_interaction'))]
  const lookup = createDocumentLookup(env)
  const sources = ids.map((id) => requireSourceLayer(lookup, id))
  const { trigger, actions, action } = args
  // If both are given, `actions` wins and `action` isn't passed on.
  const given = actions === undefined ? { trigger, action } : { trigger, actions }
  const errors: string[] = []
  const overlays: OverlaySettingsWrite[] = []
  // The conversion takes the source layer into account, so it runs once per layer, while all runs
  // share `errors` and `overlays`.
  const made = sources.map((source) => reactionToInteraction(given, lookup, source, '', errors, overlays))
  // The same wrong argument can fail for each layer with the same text. Three layers with one bad
  // trigger would repeat it three times, so equal messages are merged.
  refuseIfErrors([...new Set(errors)])
  env.write('Add interaction', () => {
    for (const [i, { id }] of sources.entries()) {
      const live = liveInteractions(storedInteractionsOf(env, id))
      // `overlays` already holds the settings gathered for all sources, so they are written once,
      // along with the first layer.
      writeInteractions(env, id, [...live, made[i]!], i === 0 ? overlays : [])
    }
  })
  return interactionsResult(env, ids)
}

/** Returns the index of the interaction that the arguments specify, either by its id or by its index. */
function requestedInteractionIndex(
  layerId: string,
  layerInteractions: readonly Interaction[],
  { interactionId, index }: Args,
): number {
  const count = layerInteractions.length
  if (count === 0) rejectCall(`${layerId} has no interactions.`)
  // An id takes precedence, and `index` is then ignored even if it points to another interaction.
  // A null id counts as not given.
  if (interactionId != null) {
    const place = layerInteractions.findIndex((each) => each.id === normalizeLayerId(interactionId))
    const has = layerInteractions.map((each) => each.id).join(', ')
    return place >= 0
      ? place
      : rejectCall(`interactionId: ${layerId} has no interaction ${String(interactionId)} (it has ${has}).`)
  }
  if (typeof index !== 'number')
    return rejectCall('index or interactionId: which interaction (get_prototype lists them).')
  // With two interactions, 0 and 1 pass, while -1, 1.5 and 2 are refused. Callers rely on this to
  // use the result without a further check.
  if (!Number.isInteger(index) || index < 0 || index >= count)
    rejectCall(`index: 0–${count - 1} (${layerId} has ${count} interaction${count === 1 ? '' : 's'}).`)
  return index
}

export function updateInteractionTool(env: ToolEnv, args: Args): ToolResult {
  const lookup = createDocumentLookup(env)
  const source = requireSourceLayer(lookup, args.nodeId)
  // `place` counts within the live list, the same one that is passed on for writing, so the index
  // and the replacement agree.
  const live = liveInteractions(storedInteractionsOf(env, source.id))
  const place = requestedInteractionIndex(source.id, live, args)
  if (args.trigger === undefined && args.actions === undefined)
    rejectCall('trigger and / or actions: what to change.')
  const old = live[place]!
  const { trigger, actions } = interactionsToReactions([old])[0]!
  // A whole reaction is converted, so a part that is left out or null is filled in from the old
  // interaction, in the form that agents use.
  const given = { trigger: args.trigger ?? trigger, actions: args.actions ?? actions }
  const errors: string[] = []
  const overlays: OverlaySettingsWrite[] = []
  // Passing the old id lets the interaction keep it, so an agent can go on using the id it knows.
  // The result is used only after `refuseIfErrors` has found no errors.
  const written = reactionToInteraction(given, lookup, source, '', errors, overlays, old.id)!
  refuseIfErrors(errors)
  const changed = applyPartialWrite(
    'PrototypeInteraction',
    old,
    roundTripInteraction(old, lookup, source),
    written,
  )
  env.write('Edit interaction', () => writeInteractions(env, source.id, live.with(place, changed), overlays))
  return interactionsResult(env, [source.id])
}

export function removeInteractionTool(env: ToolEnv, args: Args): ToolResult {
  const lookup = createDocumentLookup(env)
  const ids = [...new Set(requireNamedLayerIds(env, args, 'remove_interaction'))].map(
    (id) => requireSourceLayer(lookup, id).id,
  )
  const isAll = args.all === true
  // An index or id refers to the list of a single layer. Repeated ids were merged above, so naming
  // one layer twice still passes.
  if (!isAll && ids.length > 1)
    rejectCall('index / interactionId pick one interaction of one layer; for several layers pass all: true.')
  // What remains of each layer is worked out before the first write, so a wrong index is refused
  // with the document untouched. Of three interactions, index 1 leaves the first and the third.
  // With `all`, no index is looked up, so layers without interactions are accepted.
  const kept = ids.map((id) => {
    if (isAll) return []
    const live = liveInteractions(storedInteractionsOf(env, id))
    return live.toSpliced(requestedInteractionIndex(id, live, args), 1)
  })
  env.write('Remove interaction', () => {
    for (const [i, id] of ids.entries()) writeInteractions(env, id, kept[i]!)
  })
  return interactionsResult(env, ids)
}
