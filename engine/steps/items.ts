import { pathKey } from '../../src/shared/components/overrides.ts'
import { idText } from '../../src/shared/variables/values.ts'
import { sameValue } from '../doc/values.ts'

/**
 * Fields that hold named items: a component's properties, the values of a variable, what an instance changes. Two
 * people who change different items don't get in each other's way, so each can take the own change back.
 */

type Fields = Record<string, unknown>
type KeyOf = (item: Fields) => string

const byId: KeyOf = ({ id }) => idText(id) ?? ''
const LISTS: Readonly<Record<string, KeyOf>> = {
  componentPropAssignments: ({ defID }) => idText(defID) ?? '',
  componentPropDefs: byId,
  variableSetModes: byId,
  prototypeInteractions: byId,
  symbolOverrides: ({ guidPath, overrideLevel }) =>
    `${pathKey((guidPath as { guids?: unknown[] } | undefined)?.guids)}~${overrideLevel ?? ''}`,
}
/** Their items lie under `entries`. */
const ENTRIES: Readonly<Record<string, KeyOf>> = {
  parameterConsumptionMap: ({ variableField }) => String(variableField),
  variableDataValues: ({ modeID }) => idText(modeID) ?? '',
  variableModeBySetMap: ({ variableSetID, variableSetExtensionID }) =>
    `${idText(variableSetID)} ${idText(variableSetExtensionID)}`,
}

/** Takes back what a step did to the items of a field and still stands; null when nothing of it does. */
export function itemsBack(
  field: string,
  now: unknown,
  after: unknown,
  before: unknown,
): { value: unknown } | null {
  const keyOf = LISTS[field]
  if (keyOf) return listBack(keyOf, listOf(now), listOf(after), listOf(before), before === undefined)
  if (field === 'symbolData') return fieldsBack(now as Fields, after as Fields, before as Fields)
  const entryKey = ENTRIES[field]
  if (!entryKey) return null
  const [a, b, c] = [now, after, before].map((each) => listOf((each as Fields | undefined)?.entries))
  const entries = listBack(entryKey, a!, b!, c!, before === undefined)
  return entries && { value: entries.value && { ...(now as Fields), entries: entries.value } }
}

const listOf = (value: unknown) => (Array.isArray(value) ? (value as Fields[]) : [])

function fieldsBack(now: Fields = {}, after: Fields = {}, before: Fields = {}): { value: Fields } | null {
  const value = { ...now }
  let found = false
  for (const field in { ...after, ...before }) {
    if (sameValue(after[field], before[field])) continue
    const back = sameValue(now[field], after[field])
      ? { value: before[field] }
      : itemsBack(field, now[field], after[field], before[field])
    if (!back) continue
    found = true
    value[field] = back.value
    if (back.value === undefined) delete value[field]
  }
  return found ? { value } : null
}

const SAYS_WHERE = new Set(['guidPath', 'overrideLevel'])

function listBack(keyOf: KeyOf, now: Fields[], after: Fields[], before: Fields[], none: boolean) {
  const keyed = (list: Fields[]) => new Map(list.map((item) => [keyOf(item), item]))
  const [was, old] = [keyed(after), keyed(before)]
  const items = keyed(now)
  let found = false
  for (const key of new Set([...was.keys(), ...old.keys()])) {
    const [mine, back] = [was.get(key), old.get(key)]
    if (sameValue(mine, back)) continue
    const theirs = items.get(key)
    if (sameValue(theirs, mine)) {
      if (back) items.set(key, back)
      else items.delete(key)
    } else {
      // somebody changed another field of the same item
      const part = keyOf === LISTS.symbolOverrides && theirs && fieldsBack(theirs, mine, back)
      if (!part) continue
      if (Object.keys(part.value).every((field) => SAYS_WHERE.has(field))) items.delete(key)
      else items.set(key, { ...part.value, guidPath: theirs.guidPath })
    }
    found = true
  }
  if (!found) return null
  return { value: items.size || !none ? [...items.values()] : undefined }
}
