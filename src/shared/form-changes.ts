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

/** What was changed in a form, and what stood there before. */
export interface FormChanges<Fields> {
  was: Partial<Fields>
  is: Partial<Fields>
}

const idOf = (item: unknown): string | null =>
  typeof item === 'object' && item !== null && 'id' in item && item.id ? String(item.id) : null

/** The fields as they are now, with what was changed in them. Lists keep what others did to them, too. */
export function withChanges<Fields extends object>(now: Fields, { was, is }: FormChanges<Fields>): Fields {
  const own = Object.entries(is).map(([name, value]) => {
    const [stored, before] = [now, was].map((fields) => fields[name as keyof Fields])
    const isList = Array.isArray(value) && Array.isArray(stored) && Array.isArray(before)
    return [name, isList ? changedList<unknown>(stored, before, value, idOf) : value]
  })
  return { ...now, ...Object.fromEntries(own) }
}

/** What is left to save of a form that shows `after`, where the same is stored `now`. */
export function formChanges<Fields extends object>(now: Fields, after: NoInfer<Fields>): FormChanges<Fields> {
  const is = changedFields<Fields>(now, after)
  const was = Object.fromEntries(Object.keys(is).map((name) => [name, now[name as keyof Fields]]))
  return { was: was as Partial<Fields>, is }
}
