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

/** An item's name within each part that it lies in, from the outermost on. */
interface Way {
  keys: readonly string[]
  of: ValueType
  isText: boolean
}

function keyedField(field: string, top: Shape, model: SchemaModel): KeyedField {
  const ways = new Map<string, Way>()
  /** Each part as it was met last, for what lies outside the items. */
  const likes = new Map<string, unknown>()

  const take = (shape: Shape, value: unknown, of: ValueType, keys: readonly string[], items: Items) => {
    const at = keys.join('#')
    if (value != null && value !== ABSENT) likes.set(at, value)
    for (const [key, part] of shape.split(value)) {
      // only what an instance changes can be an empty list
      if (key === EMPTY && keys.length < 2) continue
      const [inner, itemKey, own] = [shape.inner(key), within(at, key), [...keys, key]]
      const type = shape.typeOf(key, of, model)
      if (inner && inner !== TEXT) {
        take(inner, part, type, own, items)
        continue
      }
      items.set(itemKey, part)
      ways.set(itemKey, { keys: own, of: type, isText: inner === TEXT })
    }
  }

  const joined = (shape: Shape, tree: Parts, at: string): unknown => {
    const parts = [...tree].map(([key, part]): [string, unknown] => {
      const inner = shape.inner(key)
      return [key, inner && inner !== TEXT ? joined(inner, part as Parts, within(at, key)) : part]
    })
    return shape.join(new Map(parts), likes.get(at))
  }

  return {
    field,
    ordered: top.isOrdered === true,
    items(value) {
      const items: Items = new Map()
      take(top, value, model.def('NodeChange').byName.get(field) ?? { isArray: false }, [], items)
      return items
    },
    isText: (itemKey) => ways.get(itemKey)?.isText === true,
    itemEqual(itemKey, a, b, blobA, blobB) {
      const { type, isArray } = ways.get(itemKey)!.of
      return type ? valuesEqual(model, type, isArray, a, b, blobA, blobB) : sameValue(a, b)
    },
    rebuild(items, order) {
      if (items.size === 0) return ABSENT
      const tree: Parts = new Map()
      for (const itemKey of new Set([...order, ...items.keys()])) {
        if (!items.has(itemKey)) continue
        const keys = ways.get(itemKey)!.keys
        let parts = tree
        for (const key of keys.slice(0, -1)) {
          if (!parts.has(key)) parts.set(key, new Map())
          parts = parts.get(key) as Parts
        }
        parts.set(keys.at(-1)!, items.get(itemKey))
      }
      return joined(top, tree, '')
    },
  }
}

/** Built anew for each comparison: they remember the items that they met. */
export function keyedFields(model: SchemaModel = MODEL): Map<string, KeyedField> {
  // a layer's own text is merged with what goes with it
  const fields = [...SHAPES].filter(([, shape]) => shape !== TEXT)
  return new Map(fields.map(([field, shape]) => [field, keyedField(field, shape, model)]))
}
