/**
 * A form or a dialog opens with a copy of something that others change too. What it saves is made here of what was
 * changed in it, so that nothing old comes back.
 */

const text = (value: unknown): string | undefined => JSON.stringify(value)

/** The fields that aren't any more as they were when the form opened. */
export function changedFields<Fields extends object>(
  before: Readonly<Fields>,
  after: NoInfer<Fields>,
): Partial<Fields> {
  const changed = Object.entries(after).filter(
    ([name, value]) => text(value) !== text(before[name as keyof Fields]),
  )
  return Object.fromEntries(changed) as Partial<Fields>
}

/**
 * The list as it is now, with what was added, changed and removed since the form opened. Items without a name of their
 * own go by all they hold.
 */
export function changedList<Item>(
  now: readonly Item[],
  before: readonly Item[],
  after: readonly Item[],
  nameOf: (item: Item) => string | null | undefined = () => null,
): Item[] {
  if (text(now) === text(before)) return [...after]
  const keyOf = (item: Item) => nameOf(item) || text(item)
  const byKey = (list: readonly Item[]) => new Map(list.map((item) => [keyOf(item), item]))
  const [old, own, stored] = [byKey(before), byKey(after), byKey(now)]
  const isUntouched = (item: Item) => text(item) === text(old.get(keyOf(item)))
  const list = now.flatMap((item) => {
    const edited = own.get(keyOf(item))
    if (!edited) return old.has(keyOf(item)) ? [] : [item]
    return [isUntouched(edited) ? item : edited]
  })
  after.forEach((item, place) => {
    if (!stored.has(keyOf(item)) && !isUntouched(item)) list.splice(place, 0, item)
  })
  return list
}
