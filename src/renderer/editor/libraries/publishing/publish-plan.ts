import type { DraftItem, PublishDraft } from './publish-draft.ts'

export interface PublishPlan {
  /** The keys of the changed assets that will be published. */
  chosen: ReadonlySet<string>
  /** For each asset's key, the names of the other assets that need it. */
  usedBy: ReadonlyMap<string, string[]>
}

export const isChangedItem = ({ status }: Pick<DraftItem, 'status'>) =>
  status === 'created' || status === 'modified'

/** Returns what will be published: the assets that the user has selected, and all changed assets that these need. */
export function planPublication(
  { items, previous, removed }: Pick<PublishDraft, 'items' | 'previous' | 'removed'>,
  selectedKeys: ReadonlySet<string>,
): PublishPlan {
  const byKey = new Map(items.map((item) => [item.key, item]))
  const before = new Map(previous?.assets.map((asset) => [asset.key, asset]))
  const chosen = new Set(
    items.flatMap((item) => (isChangedItem(item) && selectedKeys.has(item.key) ? [item.key] : [])),
  )
  const ships = (item: DraftItem) => !isChangedItem(item) || chosen.has(item.key)
  const writes = (item: DraftItem) =>
    chosen.has(item.key) ||
    (item.status === 'dependency' && before.get(item.key)?.versionHash !== item.versionHash)
  const usedBy = new Map<string, string[]>()
  const note = (key: string, name: string) => {
    const names = usedBy.get(key)
    if (!names) usedBy.set(key, [name])
    else if (!names.includes(name)) names.push(name)
  }
  const queue = new Set(items.filter(writes))
  for (const item of queue)
    for (const key of item.dependencies) {
      const needed = byKey.get(key)
      if (!needed || needed === item) continue
      note(key, item.name)
      if (isChangedItem(needed)) chosen.add(key)
      if (writes(needed)) queue.add(needed)
    }
  const gone = new Set(removed.map(({ key }) => key))
  for (const item of items) {
    const needs = ships(item) ? item.dependencies : (before.get(item.key)?.dependencies ?? [])
    for (const key of needs) if (key !== item.key && gone.has(key)) note(key, item.name)
  }
  return { chosen, usedBy }
}
