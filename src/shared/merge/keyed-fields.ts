import {
  type BlobLookup,
  EMPTY,
  type Parts,
  SHAPES,
  type Shape,
  sameValue,
  TEXT,
  type ValueType,
  valuesEqual,
  within,
} from '../document/index.ts'
import { MODEL, type SchemaModel } from '../schema/index.ts'

/** Stands where a record lacks a field, or a field an item. Never stored, never sent. */
export const ABSENT: unique symbol = Symbol('absent')

/** A node's identity and the bookkeeping of a change: nothing that two documents could differ in. */
export const NOT_DATA: ReadonlySet<string> = new Set(['guid', 'phase', 'clearedFields'])

export type Items = Map<string, unknown>

/** A field seen as named items, which two people may change side by side. */
export interface KeyedField {
  field: string
  /** whether people see the order of the items */
  ordered: boolean
  items(value: unknown): Items
  isText(itemKey: string): boolean
  itemEqual(itemKey: string, a: unknown, b: unknown, blobA: BlobLookup, blobB: BlobLookup): boolean
  /** A value with these items, all of which it has taken out of others before, in this order. */
  rebuild(items: Items, order: Iterable<string>): unknown
}

/** An item, or a part that holds some: where it lies, and its name there. */
interface Place {
  itemKey: string
  holder: Place | null
  key: string
  of: ValueType
  shape: Shape | undefined
  /** Those in it that were met so far. */
  inside: Map<string, Place>
  /** The part as it was met last, for what lies outside its items. */
  like?: unknown
}

function keyedField(field: string, shape: Shape, model: SchemaModel): KeyedField {
  const places = new Map<string, Place>()
  const of = model.def('NodeChange').byName.get(field) ?? { isArray: false }
  const top: Place = { itemKey: '', holder: null, key: '', of, shape, inside: new Map() }

  const placeIn = (holder: Place, key: string): Place => {
    const known = holder.inside.get(key)
    if (known) return known
    const place: Place = {
      itemKey: within(holder.itemKey, key),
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

  const take = (holder: Place, value: unknown, items: Items) => {
    if (value != null && value !== ABSENT) holder.like = value
    for (const [key, part] of holder.shape!.split(value)) {
      // only what an instance changes can be an empty list
      if (key === EMPTY && !holder.holder?.holder) continue
      const place = placeIn(holder, key)
      if (place.shape && place.shape !== TEXT) take(place, part, items)
      else items.set(place.itemKey, part)
    }
  }

  return {
    field,
    ordered: shape.isOrdered === true,
    items(value) {
      const items: Items = new Map()
      take(top, value, items)
      return items
    },
    isText: (itemKey) => places.get(itemKey)?.shape === TEXT,
    itemEqual(itemKey, a, b, blobA, blobB) {
      const { type, isArray } = places.get(itemKey)!.of
      return type ? valuesEqual(model, type, isArray, a, b, blobA, blobB) : sameValue(a, b)
    },
    rebuild(items, order) {
      if (items.size === 0) return ABSENT
      const found = new Map<Place, Parts>([[top, new Map()]])
      const partsOf = (place: Place): Parts => {
        const known = found.get(place)
        if (known) return known
        const parts: Parts = new Map()
        partsOf(place.holder!).set(place.key, parts)
        found.set(place, parts)
        return parts
      }
      for (const itemKey of new Set([...order, ...items.keys()])) {
        const place = places.get(itemKey)
        if (place && items.has(itemKey)) partsOf(place.holder!).set(place.key, items.get(itemKey))
      }
      // what lies in others was met after them
      let whole: unknown
      for (const [place, parts] of [...found].reverse()) {
        whole = place.shape!.join(parts, place.like)
        if (place.holder) found.get(place.holder)!.set(place.key, whole)
      }
      return whole
    },
  }
}

/** Built anew for each comparison: they remember the items that they met. */
export function keyedFields(model: SchemaModel = MODEL): Map<string, KeyedField> {
  // a layer's own text is merged with what goes with it
  const fields = [...SHAPES].filter(([, shape]) => shape !== TEXT)
  return new Map(fields.map(([field, shape]) => [field, keyedField(field, shape, model)]))
}
