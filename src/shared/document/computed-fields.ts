// When a user changes a layer, layout computes many other fields of the same change. If another client sets such a
// field at the same time, the value that a user chose must win over the computed one. So each change lists its computed
// fields.
import {
  type GUID,
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  type Vector,
} from '../schema/index.ts'

/**
 * Marks the entries of a message's `itemChanges` that list computed fields. No layer has a field of this name, so
 * nothing of it is stored in records.
 */
const COMPUTED_FIELD = 'laid'
/**
 * Prefixes that distinguish the values `fit`, `put` and `along` of `ComputedFields` from field names in the same list.
 */
const [FROM, PUT, ALONG] = ['from=', 'put=', 'along=']

/**
 * The changes that only layout made to a layer. Positions of children in auto layout aren't included, since they follow
 * from the order of the children.
 */
export interface ComputedFields {
  fields: readonly string[]
  /**
   * How far the origin of a group was moved because a layer at its edge was moved, in the group's own coordinate
   * system. Only former builds move the origin, so this only occurs in their changes and when these are undone.
   */
  fit?: Vector | undefined
  /**
   * Layers in the group that a user moved. Their position relative to the group is unchanged, because the group's
   * origin moved with them.
   */
  put?: readonly GuidText[]
  /** Layers in the group that no user moved, but that moved on the page together with the group's origin. */
  along?: readonly GuidText[]
}

/** Returns the `itemChanges` entry that lists what layout changed in one layer. */
export function createComputedFieldsEntry(
  guid: GUID,
  { fields, fit, put = [], along = [] }: ComputedFields,
): ItemChange {
  const keys = [...fields]
  if (fit) keys.push(`${FROM}${fit.x},${fit.y}`)
  for (const key of put) keys.push(PUT + key)
  for (const key of along) keys.push(ALONG + key)
  return { guid, field: COMPUTED_FIELD, keys }
}

/**
 * Returns a single entry for all layers in which layout changed the same fields. One step may change thousands of
 * layers, which would otherwise need an entry each.
 */
export const createSharedComputedFieldsEntry = (
  fields: readonly string[],
  layers: readonly GuidText[],
): ItemChange => ({
  field: COMPUTED_FIELD,
  keys: [...fields, ...layers],
})

const isField = (key: string) => !key.includes(':')

/** Returns an entry of `createSharedComputedFieldsEntry` that is limited to some of its layers. */
export const limitEntryToLayers = (
  entry: ItemChange,
  layers: ReadonlySet<GuidText | undefined>,
): ItemChange => ({
  ...entry,
  keys: entry.keys?.filter((key) => isField(key) || layers.has(key)),
})

/** Whether an entry of a message's `itemChanges` lists computed fields. */
export const isComputedFieldsEntry = ({ field }: ItemChange): boolean => field === COMPUTED_FIELD

const NOTHING: ReadonlyMap<GuidText, ComputedFields> = new Map()

/** Returns the fields that only layout has changed in a message, by layer. */
export function computedFieldsByLayer({ itemChanges }: Message): ReadonlyMap<GuidText, ComputedFields> {
  if (!itemChanges?.some(isComputedFieldsEntry)) return NOTHING
  const found = new Map<GuidText, ComputedFields>()
  for (const each of itemChanges) {
    const { guid, keys = [] } = each
    if (!isComputedFieldsEntry(each)) continue
    if (!guid) {
      const all: ComputedFields = { fields: keys.filter(isField) }
      for (const key of keys) if (!isField(key)) found.set(key, all)
      continue
    }
    const said = (what: string) => keys.flatMap((key) => (key.startsWith(what) ? key.slice(what.length) : []))
    const [x = 0, y = 0] = (said(FROM)[0]?.split(',') ?? []).map(Number)
    const fit = x || y ? { x, y } : undefined
    found.set(guidKey(guid), { fields: keys, fit, put: said(PUT), along: said(ALONG) })
  }
  return found
}
