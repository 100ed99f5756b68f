/**
 * Finds what the user changed in a form, so that only this is saved. Other users may have changed the rest since the
 * form was opened, and saving the whole form would undo their changes.
 */

const toComparableText = (value: unknown): string | undefined => JSON.stringify(value)

/** Returns the fields whose values have changed since the form was opened. */
export function findChangedFields<Fields extends object>(
  before: Readonly<Fields>,
  after: NoInfer<Fields>,
): Partial<Fields> {
  const changed = Object.entries(after).filter(
    ([name, value]) => toComparableText(value) !== toComparableText(before[name as keyof Fields]),
  )
  return Object.fromEntries(changed) as Partial<Fields>
}

/**
 * Applies the user's changes of a list (from `before` to `after`) to the list that is stored now. Items are matched by
 * `identityOf`, or by their whole content if it returns nothing.
 */
export function mergeListChanges<Item>(
  currentItems: readonly Item[],
  before: readonly Item[],
  after: readonly Item[],
  identityOf: (item: Item) => string | null | undefined = () => null,
): Item[] {
  if (toComparableText(currentItems) === toComparableText(before)) return [...after]
  const keyOf = (item: Item) => identityOf(item) || toComparableText(item)
  const byKey = (list: readonly Item[]) => new Map(list.map((item) => [keyOf(item), item]))
  const [old, own, stored] = [byKey(before), byKey(after), byKey(currentItems)]
  const isUntouched = (item: Item) => toComparableText(item) === toComparableText(old.get(keyOf(item)))
  const list = currentItems.flatMap((item) => {
    const edited = own.get(keyOf(item))
    if (!edited) return old.has(keyOf(item)) ? [] : [item]
    return [isUntouched(edited) ? item : edited]
  })
  after.forEach((item, place) => {
    if (!stored.has(keyOf(item)) && !isUntouched(item)) list.splice(place, 0, item)
  })
  return list
}

/** The fields that the user changed in a form: their previous values (`was`) and the new ones (`is`). */
export interface FormChanges<Fields> {
  was: Partial<Fields>
  is: Partial<Fields>
}

const idOf = (item: unknown): string | null =>
  typeof item === 'object' && item !== null && 'id' in item && item.id ? String(item.id) : null

/** Applies a user's changes to the fields as they are stored now. Lists keep what other users added or removed. */
export function applyFormChanges<Fields extends object>(
  currentFields: Fields,
  { was, is }: FormChanges<Fields>,
): Fields {
  const own = Object.entries(is).map(([name, value]) => {
    const [stored, before] = [currentFields, was].map((fields) => fields[name as keyof Fields])
    const isList = Array.isArray(value) && Array.isArray(stored) && Array.isArray(before)
    return [name, isList ? mergeListChanges<unknown>(stored, before, value, idOf) : value]
  })
  return { ...currentFields, ...Object.fromEntries(own) }
}

/** Returns the fields in which a form (`after`) differs from the stored values (`currentFields`). */
export function findFormChanges<Fields extends object>(
  currentFields: Fields,
  after: NoInfer<Fields>,
): FormChanges<Fields> {
  const is = findChangedFields<Fields>(currentFields, after)
  const was = Object.fromEntries(Object.keys(is).map((name) => [name, currentFields[name as keyof Fields]]))
  return { was: was as Partial<Fields>, is }
}
