import {
  type BlobLookup,
  deepEqual,
  EMPTY_LIST_KEY,
  joinKeys,
  MERGE_SHAPES,
  type MergeShape,
  type PartsByKey,
  type SchemaValueType,
  TEXT_SHAPE,
  valuesEqual,
} from '../document/index.ts'
import { MODEL, type SchemaModel } from '../schema/index.ts'

/** Represents a missing field or item in comparisons. It is never stored or sent. */
export const MISSING_VALUE: unique symbol = Symbol('absent')

/** Fields that identify a node or describe a change. They are ignored when documents are compared. */
export const IDENTITY_FIELDS: ReadonlySet<string> = new Set(['guid', 'phase', 'clearedFields'])

export type ItemsByKey = Map<string, unknown>

/** A field that consists of items with keys. Users can change different items at the same time without a conflict. */
export interface KeyedField {
  field: string
  /** Whether the order of the items is visible to users. */
  ordered: boolean
  items(value: unknown): ItemsByKey
  isText(itemKey: string): boolean
  itemEqual(itemKey: string, a: unknown, b: unknown, blobA: BlobLookup, blobB: BlobLookup): boolean
  /**
   * Creates a field's value from its items, in the order `order`. Each item must have been read by the method `items`
   * before.
   */
  rebuild(items: ItemsByKey, order: Iterable<string>): unknown
}

/** Position of an item in a field's value. Items can be nested, so it may also contain other items. */
interface ItemPosition {
  itemKey: string
  holder: ItemPosition | null
  key: string
  of: SchemaValueType
  shape: MergeShape | undefined
  /** The items that this one contains, as far as they have been read. */
  inside: Map<string, ItemPosition>
  /** The last value that was read at this position. `rebuild` copies everything from it that isn't an item. */
  like?: unknown
}

function createKeyedField(field: string, shape: MergeShape, model: SchemaModel): KeyedField {
  const places = new Map<string, ItemPosition>()
  const of = model.definition('NodeChange').byName.get(field) ?? { isArray: false }
  const top: ItemPosition = { itemKey: '', holder: null, key: '', of, shape, inside: new Map() }

  const placeIn = (holder: ItemPosition, key: string): ItemPosition => {
    const known = holder.inside.get(key)
    if (known) return known
    const place: ItemPosition = {
      itemKey: joinKeys(holder.itemKey, key),
      holder,
      key,
      of: holder.shape!.typeOf(key, holder.of, model),
      shape: holder.shape!.inner(key),
      inside: new Map(),
    }
    holder.inside.set(key, place)
    places.set(place.itemKey, place)
    return place
  }

  const take = (holder: ItemPosition, value: unknown, items: ItemsByKey) => {
    if (value != null && value !== MISSING_VALUE) holder.like = value
    for (const [key, part] of holder.shape!.split(value)) {
      // an empty list is an item only in an override of an instance, where it replaces the list of the component
      if (key === EMPTY_LIST_KEY && !holder.holder?.holder) continue
      const place = placeIn(holder, key)
      if (place.shape && place.shape !== TEXT_SHAPE) take(place, part, items)
      else items.set(place.itemKey, part)
    }
  }

  return {
    field,
    ordered: shape.isOrdered === true,
    items(value) {
      const items: ItemsByKey = new Map()
      take(top, value, items)
      return items
    },
    isText: (itemKey) => places.get(itemKey)?.shape === TEXT_SHAPE,
    itemEqual(itemKey, a, b, blobA, blobB) {
      const { type, isArray } = places.get(itemKey)!.of
      return type ? valuesEqual(model, type, isArray, a, b, blobA, blobB) : deepEqual(a, b)
    },
    rebuild(items, order) {
      if (items.size === 0) return MISSING_VALUE
      const found = new Map<ItemPosition, PartsByKey>([[top, new Map()]])
      const partsOf = (place: ItemPosition): PartsByKey => {
        const known = found.get(place)
        if (known) return known
        const parts: PartsByKey = new Map()
        partsOf(place.holder!).set(place.key, parts)
        found.set(place, parts)
        return parts
      }
      for (const itemKey of new Set([...order, ...items.keys()])) {
        const place = places.get(itemKey)
        if (place && items.has(itemKey)) partsOf(place.holder!).set(place.key, items.get(itemKey))
      }
      // creates inner values before the values that contain them, which come first in `found`
      let whole: unknown
      for (const [place, parts] of [...found].reverse()) {
        whole = place.shape!.join(parts, place.like)
        if (place.holder) found.get(place.holder)!.set(place.key, whole)
      }
      return whole
    },
  }
}

/**
 * Returns the fields that consist of items, by name. Call this function again for each comparison, because the returned
 * fields remember the items that they have read.
 */
export function createKeyedFields(model: SchemaModel = MODEL): Map<string, KeyedField> {
  // a layer's own text is merged together with its bindings and styles instead
  const fields = [...MERGE_SHAPES].filter(([, shape]) => shape !== TEXT_SHAPE)
  return new Map(fields.map(([field, shape]) => [field, createKeyedField(field, shape, model)]))
}
