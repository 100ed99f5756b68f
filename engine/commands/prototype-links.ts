/*
 * Identifies prototype interactions and edits the action behind a selected arrow. References count
 * positions among the live interactions, not the stored ones, so an edit filters the stored list
 * first and merges its result back at the end.
 */
import { flattenActions, replaceAction } from '../../src/shared/prototype/actions.ts'
import {
  indexOfInteraction,
  liveInteractions,
  replaceLiveInteractions,
} from '../../src/shared/prototype/interactions.ts'
import type { PrototypeAction } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { InteractionRef, LinkRef } from '../core-interfaces.ts'
import type { Layer } from '../layer.ts'
import type { Write } from '../steps/write.ts'

export function interactionRef(layer: Layer, index: number): InteractionRef {
  const id = liveInteractions(layer.get('prototypeInteractions'))[index]?.id
  return { node: layer.id, index, ...(id && { id: guidKey(id) }) }
}

/**
 * An id on either side decides alone, so a reference still matches after its index went from 0 to
 * 1. Without ids, the index decides. Two nulls are equal.
 */
export const sameInteraction = (a: InteractionRef | null, b: InteractionRef | null): boolean =>
  a?.node === b?.node && (a?.id || b?.id ? a?.id === b?.id : a?.index === b?.index)

/**
 * Replaces the action behind a prototype arrow, or removes it if `change` returns null. An interaction without actions
 * is removed too. Does nothing if the interaction has changed since the arrow was selected.
 */
export function changePrototypeLink(
  write: Write,
  layer: Layer,
  link: LinkRef,
  change: (action: PrototypeAction) => PrototypeAction | null,
) {
  const stored = layer.get('prototypeInteractions')
  const live = liveInteractions(stored)
  const at = indexOfInteraction(live, link)
  const interaction = live[at]
  const all = flattenActions(interaction?.actions)
  const action = all[link.action]
  // `link.action` counts through the flattened actions. If there were 3 and now there are 2, it
  // could point to a different action, so nothing is written.
  if (!interaction || !action?.transitionNodeID || all.length !== link.actions) return
  const actions = replaceAction(interaction.actions, action, change(action))
  const next = actions.length > 0 ? live.with(at, { ...interaction, actions }) : live.toSpliced(at, 1)
  write.setVisibleFields(layer, { prototypeInteractions: replaceLiveInteractions(stored, next) ?? undefined })
}
