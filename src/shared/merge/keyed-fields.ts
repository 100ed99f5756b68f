import type { BlobLookup } from '../document/index.ts'
import { valuesEqual } from '../document/index.ts'
import { isObject } from '../json.ts'
import {
  type GUIDPath,
  guidKey,
  MODEL,
  type NodeChange,
  parseGuid,
  type SchemaModel,
} from '../schema/index.ts'
import { idText } from '../variables/values.ts'

/** Stands where a record lacks a field, or a field an item. Never stored, never sent. */
export const ABSENT: unique symbol = Symbol('absent')

/** A node's identity and the bookkeeping of a change: nothing that two documents could differ in. */
export const NOT_DATA: ReadonlySet<string> = new Set(['guid', 'phase', 'clearedFields'])

export type Items = Map<string, unknown>
type Fields = Record<string, unknown>

/** A field seen as named items, which two people may change side by side. */
export interface KeyedField {
  field: string
  /** whether people see the order of the items */
  ordered: boolean
  items(value: unknown): Items
  itemEqual(itemKey: string, a: unknown, b: unknown, blobA: BlobLookup, blobB: BlobLookup): boolean
  /** The field's value with these items in this order; `template` gives what lies outside the items. */
  rebuild(template: unknown, items: Items, order: Iterable<string>): unknown
}

type KeyOf = (item: Fields) => string | null

function itemsOf(list: unknown, keyOf: KeyOf): Items {
  const items: Items = new Map()
  let nameless = 0
  for (const item of Array.isArray(list) ? list : []) {
    if (item == null) continue
    const key = keyOf(item) ?? `?${nameless++}`
    // files from elsewhere may hold several items of one name
    let own = key
    for (let time = 2; items.has(own); time++) own = `${key}*${time}`
    items.set(own, item)
  }
  return items
}

function inOrder(items: Items, order: Iterable<string>): [key: string, item: unknown][] {
  const keys = new Set([...order, ...items.keys()])
  return [...keys].flatMap((key) => (items.has(key) ? [[key, items.get(key)] as [string, unknown]] : []))
}

export function listField(field: string, keyOf: KeyOf, model: SchemaModel = MODEL): KeyedField {
  const type = model.def('NodeChange').byName.get(field)?.type ?? ''
  return {
    field,
    ordered: true,
    items: (value) => itemsOf(value, keyOf),
    itemEqual: (_, a, b, blobA, blobB) => valuesEqual(model, type, false, a, b, blobA, blobB),
    rebuild: (_, items, order) => (items.size > 0 ? inOrder(items, order).map(([, item]) => item) : ABSENT),
  }
}

export function entriesField(
  field: string,
  entryType: string,
  keyOf: KeyOf,
  model: SchemaModel = MODEL,
): KeyedField {
  return {
    field,
    ordered: false,
    items: (value) => itemsOf((value as Fields | null | undefined)?.entries, keyOf),
    itemEqual: (_, a, b, blobA, blobB) => valuesEqual(model, entryType, false, a, b, blobA, blobB),
    rebuild(template, items, order) {
      const { entries: _, ...rest } = isObject(template) ? template : {}
      const hasMore = Object.values(rest).some((value) => value != null)
      if (items.size === 0 && !hasMore) return ABSENT
      return { ...rest, entries: inOrder(items, order).map(([, item]) => item) }
    },
  }
}

/** Timelines: the length, the way of playing and the grid of each are items of their own. */
export function timelinesField(model: SchemaModel = MODEL): KeyedField {
  return {
    field: 'timelineDefinitions',
    ordered: false,
    items(value) {
      const items: Items = new Map()
      for (const { id, data } of (value as NodeChange['timelineDefinitions'])?.entries ?? []) {
        const key = idText(id) ?? ''
        // one without settings is there, too
        items.set(`${key}#`, id)
        for (const [name, part] of Object.entries(data ?? {}))
          if (part != null) items.set(`${key}#${name}`, part)
      }
      return items
    },
    itemEqual(itemKey, a, b, blobA, blobB) {
      const known = model.def('TimelineData').byName.get(itemKey.slice(itemKey.indexOf('#') + 1))
      if (!known?.type) return a === b || valuesEqual(model, 'GUID', false, a, b)
      return valuesEqual(model, known.type, known.isArray, a, b, blobA, blobB)
    },
    rebuild(_, items, order) {
      const all = inOrder(items, order)
      const dataOf = (place: string) =>
        Object.fromEntries(
          all.flatMap(([key, part]) =>
            key !== place && key.startsWith(place) ? [[key.slice(place.length), part]] : [],
          ),
        )
      const entries = all.flatMap(([key, id]) => (key.endsWith('#') ? [{ id, data: dataOf(key) }] : []))
      return entries.length > 0 ? { entries } : ABSENT
    },
  }
}

/** Marks an item that is a field of the instance's own data; paths of overrides begin with a digit, "~" or "#". */
const OWN = '.'
const PLACE_OF_OVERRIDE: ReadonlySet<string> = new Set([...NOT_DATA, 'guidPath', 'overrideLevel'])

const pathText = ({ guidPath, overrideLevel }: NodeChange) =>
  (guidPath?.guids ?? []).map(guidKey).join('/') + (overrideLevel == null ? '' : `~${overrideLevel}`)

/** What an instance changes: each field of each layer is an item of its own. */
export function symbolDataField(model: SchemaModel = MODEL): KeyedField {
  const paths = new Map<string, GUIDPath>()
  const typeOf = (itemKey: string) =>
    itemKey.startsWith(OWN)
      ? model.def('SymbolData').byName.get(itemKey.slice(OWN.length))
      : model.def('NodeChange').byName.get(itemKey.slice(itemKey.indexOf('#') + 1))

  const placeOf = (path: string): NodeChange => {
    const [guids, level] = path.split('~')
    return {
      guidPath: paths.get(path) ?? { guids: guids ? guids.split('/').map(parseGuid) : [] },
      ...(level !== undefined && { overrideLevel: Number(level) }),
    }
  }

  return {
    field: 'symbolData',
    ordered: false,
    items(value) {
      const items: Items = new Map()
      if (!isObject(value)) return items
      for (const name in value)
        if (name !== 'symbolOverrides' && value[name] != null) items.set(OWN + name, value[name])
      for (const entry of (value.symbolOverrides ?? []) as (NodeChange | null)[]) {
        if (!entry) continue
        const path = pathText(entry)
        if (entry.guidPath && !paths.has(path)) paths.set(path, entry.guidPath)
        for (const [name, part] of Object.entries(entry))
          if (part != null && !PLACE_OF_OVERRIDE.has(name)) items.set(`${path}#${name}`, part)
      }
      return items
    },
    itemEqual(itemKey, a, b, blobA, blobB) {
      const known = typeOf(itemKey)
      return known?.type ? valuesEqual(model, known.type, known.isArray, a, b, blobA, blobB) : a === b
    },
    rebuild(template, items, order) {
      const result: Fields = {}
      const entries = new Map<string, Fields>()
      for (const [key, item] of inOrder(items, order)) {
        if (key.startsWith(OWN)) {
          result[key.slice(OWN.length)] = item
          continue
        }
        const at = key.indexOf('#')
        const path = key.slice(0, at)
        let entry = entries.get(path)
        if (!entry) entries.set(path, (entry = placeOf(path) as Fields))
        entry[key.slice(at + 1)] = item
      }
      const hadOverrides = isObject(template) && template.symbolOverrides != null
      if (entries.size > 0) result.symbolOverrides = [...entries.values()]
      else if (hadOverrides && Object.keys(result).length > 0) result.symbolOverrides = []
      return Object.keys(result).length > 0 ? result : ABSENT
    },
  }
}

/** A collection that extends another goes by its own id. */
const collectionOf = ({ variableSetExtensionID, variableSetID }: Fields) =>
  idText(((variableSetExtensionID ?? variableSetID) as Fields | undefined)?.guid)

/** Built anew for each comparison: the field of overrides remembers the paths it met. */
export function keyedFields(model: SchemaModel = MODEL): Map<string, KeyedField> {
  const all = [
    symbolDataField(model),
    timelinesField(model),
    listField('componentPropAssignments', ({ defID }) => idText(defID), model),
    listField('componentPropDefs', ({ id }) => idText(id), model),
    entriesField(
      'parameterConsumptionMap',
      'VariableDataMapEntry',
      ({ variableField }) => String(variableField ?? ''),
      model,
    ),
    entriesField('variableDataValues', 'VariableDataValuesEntry', ({ modeID }) => idText(modeID), model),
    listField('variableSetModes', ({ id }) => idText(id), model),
    listField('prototypeInteractions', ({ id }) => idText(id), model),
    listField('audioFills', ({ id }) => idText(id), model),
    listField('audioTracks', ({ id }) => idText(id), model),
    listField('styleIdsForAnimation', ({ id }) => idText(id), model),
    listField('librarySubscriptions', ({ libraryKey }) => String(libraryKey ?? ''), model),
    entriesField('variableModeBySetMap', 'VariableModeBySetMapEntry', collectionOf, model),
    // two plugins that write on one layer don't know of each other
    listField('pluginData', ({ pluginID, key }) => `${pluginID ?? ''}/${key ?? ''}`, model),
  ]
  return new Map(all.map((each) => [each.field, each]))
}
