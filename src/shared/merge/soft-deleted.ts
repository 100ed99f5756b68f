// A deleted component, variable or style stays in the document, marked as deleted, while something still uses it. If it
// was changed in the other file, this is a conflict, as for any other removed node.
import type { GuidText } from '../schema/index.ts'
import { isIntentionalChange } from './intentional-changes.ts'
import { type MergeRole, type MergeState, oppositeRole } from './merge-state.ts'
import { removalParentOf, resolveRemovalConflict } from './removals.ts'

/**
 * Handles components, variables and styles that only one file marked as deleted. Returns the nodes that are kept and
 * have to be shown again.
 */
export function mergeSoftDeletions(state: MergeState, remover: MergeRole): Set<GuidText> {
  const keeper = oppositeRole(remover)
  const held = state.tables[keeper]
  const shown = new Set<GuidText>()
  const hidden = new Set<GuidText>()
  for (const key of state.changes[remover].keys())
    if (!state.finishedNodes.has(key) && isSoftDeletedBy(state, remover, key) && held.nodes.has(key))
      hidden.add(key)
  if (hidden.size === 0) return shown

  const top = (key: GuidText) => {
    const seen = new Set<GuidText>()
    let outermost: GuidText | undefined
    for (let at: GuidText | undefined = key; at !== undefined && !seen.has(at); ) {
      seen.add(at)
      if (hidden.has(at)) outermost = at
      at = removalParentOf(held, held.nodes.get(at))
    }
    return outermost
  }
  const touched = new Set<GuidText>()
  for (const delta of state.changes[keeper].values()) {
    const around = isIntentionalChange(held, delta) ? top(delta.key) : undefined
    if (around !== undefined) touched.add(around)
  }
  const staying = new Set(
    [...touched].filter((key) => resolveRemovalConflict(state, remover, key) !== remover),
  )
  for (const key of hidden) if (staying.has(top(key)!)) shown.add(key)
  for (const key of hidden)
    if (touched.has(top(key)!)) state.places.set(key, shown.has(key) ? keeper : remover)
  return shown
}

export function clearSoftDeletedFlags(state: MergeState, keys: Iterable<GuidText>) {
  for (const key of keys) {
    const record = state.merged.get(key)
    if (!record) continue
    const { isSoftDeleted: _, ...shown } = record
    state.merged.set(key, shown)
  }
}

/** Whether only `remover` marked the node as deleted. If both files did, there is nothing to decide. */
function isSoftDeletedBy(state: MergeState, remover: MergeRole, key: GuidText): boolean {
  const isMarked = (role: MergeRole | 'base') =>
    (role === 'base' ? state.base : state.tables[role]).nodes.get(key)?.isSoftDeleted === true
  return isMarked(remover) && !isMarked('base') && !isMarked(oppositeRole(remover))
}
