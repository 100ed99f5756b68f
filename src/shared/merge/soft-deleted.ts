// A deleted component, variable or style stays in the document, marked as deleted, while something still uses it. If
// the other file changed it meanwhile, this is a conflict, as for any other removed node.
import type { GuidText } from '../schema/index.ts'
import { isIntentionalChange } from './intentional-changes.ts'
import { type MergeRole, type MergeState, oppositeRole } from './merge-state.ts'
import { removalParentOf, resolveRemovalConflict } from './removals.ts'

/**
 * Handles components, variables and styles that one file marked as deleted and the other still shows. Returns those
 * that stay and have to be shown again.
 */
export function mergeSoftDeletions(run: MergeState, remover: MergeRole): Set<GuidText> {
  const keeper = oppositeRole(remover)
  const held = run.tables[keeper]
  const shown = new Set<GuidText>()
  const hidden = new Set<GuidText>()
  for (const key of run.changes[remover].keys())
    if (!run.finishedNodes.has(key) && isSoftDeletedBy(run, remover, key) && held.nodes.has(key))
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
  for (const delta of run.changes[keeper].values()) {
    const around = isIntentionalChange(held, delta) ? top(delta.key) : undefined
    if (around !== undefined) touched.add(around)
  }
  const staying = new Set([...touched].filter((key) => resolveRemovalConflict(run, remover, key) !== remover))
  for (const key of hidden) if (staying.has(top(key)!)) shown.add(key)
  for (const key of hidden) if (touched.has(top(key)!)) run.places.set(key, shown.has(key) ? keeper : remover)
  return shown
}

export function restoreSoftDeleted(run: MergeState, keys: Iterable<GuidText>) {
  for (const key of keys) {
    const record = run.merged.get(key)
    if (!record) continue
    const { isSoftDeleted: _, ...shown } = record
    run.merged.set(key, shown)
  }
}

/** Whether only `remover` marked the node as deleted. If both files did, there is nothing to decide. */
function isSoftDeletedBy(run: MergeState, remover: MergeRole, key: GuidText): boolean {
  const isMarked = (role: MergeRole | 'base') =>
    (role === 'base' ? run.base : run.tables[role]).nodes.get(key)?.isSoftDeleted === true
  return isMarked(remover) && !isMarked('base') && !isMarked(oppositeRole(remover))
}
