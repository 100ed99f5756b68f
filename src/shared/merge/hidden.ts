// A deleted component, variable or style stays in the document, marked and unseen, as long as something shows it. For
// people it is gone: whoever worked on it meanwhile is asked, as with any other removal.
import type { GuidText } from '../schema/index.ts'
import { holderOf, pickOf } from './removals.ts'
import { otherRole, type Role, type Run } from './run.ts'
import { isWork } from './work.ts'

/** Decides about what one side hid away and the other still shows. Answers what is shown again, since it stays. */
export function settleHidden(run: Run, remover: Role): Set<GuidText> {
  const keeper = otherRole(remover)
  const held = run.tables[keeper]
  const shown = new Set<GuidText>()
  const hidden = new Set<GuidText>()
  for (const key of run.changes[remover].keys())
    if (!run.settled.has(key) && isHidden(run, remover, key) && held.nodes.has(key)) hidden.add(key)
  if (hidden.size === 0) return shown

  const top = (key: GuidText) => {
    const seen = new Set<GuidText>()
    let outermost: GuidText | undefined
    for (let at: GuidText | undefined = key; at !== undefined && !seen.has(at); ) {
      seen.add(at)
      if (hidden.has(at)) outermost = at
      at = holderOf(held, held.nodes.get(at))
    }
    return outermost
  }
  const touched = new Set<GuidText>()
  for (const delta of run.changes[keeper].values()) {
    const around = isWork(held, delta) ? top(delta.key) : undefined
    if (around !== undefined) touched.add(around)
  }
  const staying = new Set([...touched].filter((key) => pickOf(run, remover, key) !== remover))
  for (const key of hidden) if (staying.has(top(key)!)) shown.add(key)
  for (const key of hidden) if (touched.has(top(key)!)) run.places.set(key, shown.has(key) ? keeper : remover)
  return shown
}

export function showAgain(run: Run, keys: Iterable<GuidText>) {
  for (const key of keys) {
    const record = run.merged.get(key)
    if (!record) continue
    const { isSoftDeleted: _, ...shown } = record
    run.merged.set(key, shown)
  }
}

/** Both sides together may have hidden it: then nobody misses it. */
function isHidden(run: Run, remover: Role, key: GuidText): boolean {
  const isMarked = (role: Role | 'base') =>
    (role === 'base' ? run.base : run.tables[role]).nodes.get(key)?.isSoftDeleted === true
  return isMarked(remover) && !isMarked('base') && !isMarked(otherRole(remover))
}
