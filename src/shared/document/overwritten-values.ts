// If two people set the same field of a layer at once, for example its colour, the later change overwrites the other.
// Undoing it must restore the other person's value, not the one before both changes. The journal doesn't store
// overwritten values by itself, so they are added to the message, in `overruled`.
import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
  type Overruled,
  parseGuid,
} from '../schema/index.ts'
import { computedFieldsByLayer } from './computed-fields.ts'
import { isRepeatedChange } from './merge-flags.ts'
import { mergeShapeOf } from './merge-rules.ts'
import { changedFieldNames } from './pending-changes.ts'
import { mapBlobIndices } from './schema-values.ts'

/** The first value that unacknowledged changes give to each field, by layer. */
export type FirstValues = Map<GuidText, NodeChange>

const IGNORED_FIELDS: ReadonlySet<string> = new Set(['guid', 'phase', 'type', 'parentIndex', 'editInfo'])

/** Whether a field has one value that is replaced as a whole. Lists and texts are merged item by item instead. */
export const isReplacedAsWhole = (field: string): boolean =>
  !IGNORED_FIELDS.has(field) && !mergeShapeOf(field)

/** Whether a value refers to binary data (blobs) in its message, as the shapes of paths do. */
function refersToBlobs(field: string, value: unknown): boolean {
  let names = false
  mapBlobIndices(MODEL, { [field]: value }, (index) => {
    names = true
    return index
  })
  return names
}

/**
 * Whether each of the values that an undo step gave to a layer can be used without the others. This isn't true for the
 * size of a path, which belongs to the path's shape, or for the transform of a layer that was moved to another parent.
 */
export const areIndependent = (values: Partial<NodeChange>): boolean =>
  Object.entries(values).every(([field, value]) => !IGNORED_FIELDS.has(field) && !refersToBlobs(field, value))

/** Returns the part of a change that sets or clears certain fields. */
function pickFields(change: NodeChange, isIncluded: (field: string) => boolean): NodeChange {
  const clearedFields = change.clearedFields?.filter((id) => isIncluded(nodeFieldName(id) ?? ''))
  const given = Object.entries(change).filter(([name]) => name !== 'clearedFields' && isIncluded(name))
  return { guid: change.guid, ...Object.fromEntries(given), ...(clearedFields?.length && { clearedFields }) }
}

/**
 * Returns the values that a message gives to existing layers, except for values that layout computed. If the message
 * repeats an earlier change, returns nothing, because that change has already set the values.
 */
function valuesSetByUser(message: Message): [GuidText, NodeChange][] {
  if (isRepeatedChange(message)) return []
  const laid = computedFieldsByLayer(message)
  return (message.nodeChanges ?? []).flatMap((change): [GuidText, NodeChange][] => {
    const { guid, phase, parentIndex } = change
    if (!guid || phase) return []
    const key = guidKey(guid)
    const { fields, fit } = laid.get(key) ?? {}
    // With another parent, or in a group whose origin has moved, the same transform means another position.
    const isPlace = (field: string) => field === 'transform' && !!(parentIndex || fit)
    // A deleted component that still has instances is moved to the hidden page and marked with this field. So the field
    // belongs to the change of the parent.
    const isHiding = (field: string) => field === 'isSoftDeleted' && !!parentIndex
    const isLeftOut = (field: string) => !!fields?.includes(field) || isPlace(field) || isHiding(field)
    const isOwn = (field: string) =>
      isReplacedAsWhole(field) &&
      !isLeftOut(field) &&
      !refersToBlobs(field, change[field as keyof NodeChange])
    const own = pickFields(change, isOwn)
    return changedFieldNames(own).length > 0 ? [[key, own]] : []
  })
}

/** Adds the values of a later change. If a field already has a first value, that value is kept. */
export function addFirstValues(firstValues: FirstValues, message: Message): FirstValues {
  for (const [key, change] of valuesSetByUser(message)) {
    const { clearedFields = [], ...known } = firstValues.get(key) ?? {}
    const names = new Set(changedFieldNames({ ...known, clearedFields }))
    const { clearedFields: cleared = [], ...more } = pickFields(change, (field) => !names.has(field))
    firstValues.set(key, { ...known, ...more, clearedFields: [...clearedFields, ...cleared] })
  }
  return firstValues
}

/**
 * Returns the layers that a message deletes. A layer that the same message creates again, with another type, isn't
 * deleted.
 */
export function deletedLayersIn({ nodeChanges = [] }: Message): Set<GuidText> {
  const gone = new Set<GuidText>()
  for (const { guid, phase } of nodeChanges) {
    if (phase === 'REMOVED') gone.add(guidKey(guid!))
    else if (phase && guid) gone.delete(guidKey(guid))
  }
  return gone
}

/**
 * Records in another person's change which of its values this client's unacknowledged changes overwrite, so that undo
 * can restore them.
 * - `incomingChange`: the other person's whole change
 * - `remainingChange`: the part of it that isn't overwritten
 * - `getFirstValues`: returns the local values that overwrite it
 * - `reparentedLayers`: new layers that merging has put into another parent than the other person did
 */
export function addOverwrittenValues(
  remainingChange: Uint8Array | undefined,
  incomingChange: Uint8Array,
  getFirstValues: () => FirstValues,
  reparentedLayers: ReadonlySet<GuidText> = new Set(),
): Uint8Array | undefined {
  if (remainingChange === incomingChange && reparentedLayers.size === 0) return remainingChange
  const whole = decodeMessage(incomingChange)
  const message: Message = remainingChange
    ? decodeMessage(remainingChange)
    : { ...whole, nodeChanges: [], itemChanges: [], blobs: [] }
  const waiting = getFirstValues()
  const overruled: Overruled[] = valuesSetByUser(whole).flatMap(([key, change]) => {
    const first = waiting.get(key)
    if (!first) return []
    const names = new Set(changedFieldNames(first))
    const both = new Set(changedFieldNames(change).filter((field) => names.has(field)))
    const isBoth = (field: string) => both.has(field)
    return both.size > 0 ? { theirs: pickFields(change, isBoth), ours: pickFields(first, isBoth) } : []
  })
  const stillRemoved = deletedLayersIn(message)
  for (const key of deletedLayersIn(whole))
    if (!stillRemoved.has(key)) overruled.push({ theirs: { guid: parseGuid(key), phase: 'REMOVED' } })
  for (const { guid, phase, parentIndex, transform } of whole.nodeChanges ?? [])
    if (phase === 'CREATED' && guid && reparentedLayers.has(guidKey(guid)))
      overruled.push({ theirs: { guid, parentIndex, transform } })
  if (overruled.length === 0) return remainingChange
  return encodeMessage({ ...message, overruled: [...(message.overruled ?? []), ...overruled] })
}
