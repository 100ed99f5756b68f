/**
 * Defines for each list in a layer's fields what identifies its items. Two people who change different items of a list
 * don't overwrite each other's work. Live sessions, offline work, undo and branches all use this table. A new list in
 * the schema doesn't compile until `LISTS` has an entry for it.
 */
import { isObject } from '../json.ts'
import type { ModelField, NodeChange, PluginData, SchemaModel } from '../schema/index.ts'
import { SOCIAL_KEYS, SOCIAL_PLUGIN_ID } from '../social/records.ts'
import { idText } from '../variables/values.ts'

export type Fields = Record<string, unknown>
export type Parts = Map<string, unknown>
/** The schema type of a value. Without `type`, the schema doesn't describe the value. */
export type ValueType = Pick<ModelField, 'type' | 'isArray'>

/**
 * Describes how a field's value is split into parts, so that changes of different parts can be merged. A part without a
 * shape of its own is an item, which is only replaced as a whole.
 */
export interface Shape {
  split(value: unknown): Parts
  /** Puts the parts together again. What doesn't belong to any part is taken from `like`. */
  join(parts: Parts, like: unknown): unknown
  /** Returns the shape of a part, or undefined if the part isn't split any further. */
  inner(key: string): Shape | undefined
  /** Returns the schema type of a part, if the whole value has the type `of`. */
  typeOf(key: string, of: ValueType, model: SchemaModel): ValueType
  /** The order of the parts matters to users. */
  isOrdered?: true
  /**
   * The order of the parts has no meaning. Parts that two people added are sorted, so that all clients end with the
   * same order.
   */
  isLoose?: true
}

/** A text. It counts as one item, but if two people change it, their characters are merged. */
export const TEXT: Shape = {
  split: () => new Map(),
  join: () => undefined,
  inner: () => undefined,
  typeOf: (_, of) => of,
}

/**
 * The key that stands for an empty list. In an override, an empty list replaces the component's list, while a missing
 * one doesn't.
 */
export const EMPTY = '-'

/** Returns the text that identifies a list item. */
type KeyOf = (item: Fields) => string | null

/** Returns the shape of a list whose items are identified by `keyOf`. */
function list(keyOf: KeyOf, inner: Shape['inner'] = () => undefined): Shape {
  return {
    split(value) {
      const parts: Parts = new Map()
      if (Array.isArray(value) && value.length === 0) return parts.set(EMPTY, true)
      let repeats = 0
      for (const each of Array.isArray(value) ? value : []) {
        if (each == null) continue
        const key = keyOf(each) ?? ''
        // items without a key, or with the key of an earlier one, are numbered
        parts.set(parts.has(key) ? `${key}+${++repeats}` : key, each)
      }
      return parts
    },
    join: (parts) => [...parts].flatMap(([key, part]) => (key === EMPTY ? [] : [part])),
    inner: (key) => (key === EMPTY ? undefined : inner(key)),
    typeOf: (_, { type }) => ({ type, isArray: false }),
    isOrdered: true,
  }
}

const fieldIn = (of: ValueType, field: string, model: SchemaModel): ValueType =>
  (of.type && model.def(of.type).byName.get(field)) || { isArray: false }

/** Returns the shape of a record whose only content is a list, in `field`. */
function entries(keyOf: KeyOf, inner?: Shape['inner'], field = 'entries'): Shape {
  const items = list(keyOf, inner)
  return {
    split: (value) => items.split((value as Fields | undefined)?.[field]),
    join: (parts, like) => ({ ...(like as Fields), [field]: items.join(parts, undefined) }),
    inner: items.inner,
    typeOf: (key, of, model) => items.typeOf(key, fieldIn(of, field, model), model),
  }
}

/**
 * Returns the shape of a record whose fields are merged separately. The fields in `place` identify the record and are
 * always kept.
 */
function record(inner: Shape['inner'], place: readonly string[] = []): Shape {
  return {
    split(value) {
      const parts: Parts = new Map()
      for (const name in value as Fields) {
        const part = (value as Fields)[name]
        if (part != null && !place.includes(name)) parts.set(name, part)
      }
      return parts
    },
    join(parts, like) {
      const own = place.flatMap((name) => {
        const part = (like as Fields | undefined)?.[name]
        return part == null ? [] : [[name, part] as const]
      })
      return Object.fromEntries([...own, ...parts])
    },
    inner,
    typeOf: (key, of, model) => fieldIn(of, key, model),
  }
}

const byId = list(({ id }) => idText(id))

// ---------------------------------------------------------------- components

/**
 * The shape of an override, which contains fields of a layer. They are split in the same way as the layer's own fields.
 */
const override = record((field) => shapeOf(field), ['guidPath', 'overrideLevel'])
const changedLayers = list(
  ({ guidPath, overrideLevel }) => `${pathText(guidPath)}~${overrideLevel ?? ''}`,
  () => override,
)
const overrides: Shape = {
  ...changedLayers,
  // for an instance, an empty list of overrides means the same as none
  split: (value) => changedLayers.split((value as unknown[] | undefined)?.length ? value : undefined),
  isLoose: true,
}

const pathText = (path: unknown) => (path as NodeChange['guidPath'])?.guids?.map(idText).join(';') ?? ''

/**
 * Returns the shape of a component property, or of an instance's value for it. A text in `field` is merged by
 * characters, and everything else is one item.
 */
const holdingText = (field: 'value' | 'initialValue'): Shape => ({
  split(item) {
    const parts: Parts = new Map()
    if (!item) return parts
    const { textValue, ...others } = ((item as Fields)[field] ?? {}) as Fields
    if (textValue == null) return parts.set('rest', item)
    return parts.set('rest', { ...item, [field]: others }).set('text', textValue)
  },
  join(parts, like) {
    const rest = (parts.get('rest') ?? like) as Fields
    const [text, held] = [parts.get('text'), rest[field] as Fields | undefined]
    // the text may have been replaced by a variable
    return text && held ? { ...rest, [field]: { ...held, textValue: text } } : rest
  },
  inner: (key) => (key === 'text' ? TEXT : undefined),
  typeOf: (key, of) => (key === 'text' ? { type: 'TextData', isArray: false } : of),
})
const assignment = holdingText('value')
const definition = holdingText('initialValue')

// ---------------------------------------------------------------- records stored as JSON

/**
 * JSON records are split into parts only up to this nesting depth. Our own records are flat. Deeply nested data comes
 * from other sources, and could overflow the stack of recursive functions.
 */
const DEEPEST = 8
const isFlat = (value: unknown, left = DEEPEST): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (left > 0 && Object.values(value).every((each) => isFlat(each, left - 1)))

/**
 * The shape of a JSON object, in which each property is an item. Unlike in the schema's records, null counts as a
 * value.
 */
const members: Shape = {
  split: (value) => new Map(Object.entries(value as Fields)),
  join: (parts) => Object.fromEntries(parts),
  inner: () => undefined,
  typeOf: () => ({ isArray: false }),
}

/** The key of a JSON value that isn't split into parts. */
const PIECE = ''

/**
 * Returns the shape of plugin data that contains JSON. Its parts are those of the shape `held`. If `isOurs` doesn't
 * accept the parsed value, the data is one item.
 */
function json(held: Shape, isOurs: (value: unknown) => boolean): Shape {
  const read = (text = ''): unknown => {
    try {
      return JSON.parse(text)
    } catch {
      return undefined
    }
  }
  return {
    split(entry) {
      if (!entry) return new Map()
      const value = read((entry as PluginData).value)
      return isOurs(value) && isFlat(value) ? held.split(value) : new Map([[PIECE, entry]])
    },
    join: (parts, like) =>
      parts.get(PIECE) ?? { ...(like as PluginData), value: JSON.stringify(held.join(parts, undefined)) },
    inner: () => undefined,
    typeOf: () => ({ isArray: false }),
  }
}

const pluginKey = ({ pluginID, key }: PluginData) => `${pluginID ?? ''}/${key ?? ''}`
const socialKey = (key: string) => pluginKey({ pluginID: SOCIAL_PLUGIN_ID, key })
const RECORDS: ReadonlyMap<string, Shape> = new Map([
  [socialKey(SOCIAL_KEYS.post), json(members, isObject)],
  [
    socialKey(SOCIAL_KEYS.campaigns),
    json(byId, (value) => Array.isArray(value) && value.every((each) => isObject(each) && each.id)),
  ],
])

// ---------------------------------------------------------------- the table

type IsList<Value> = Value extends readonly unknown[] ? true : false
type HoldsList<Value> = Value extends Uint8Array | string
  ? false
  : true extends IsList<Value> | { [K in keyof Value]-?: IsList<NonNullable<Value[K]>> }[keyof Value]
    ? true
    : false
/** The fields of a layer that are lists, or records with a list in them. */
type ListField = {
  [K in keyof NodeChange]-?: true extends HoldsList<NonNullable<NodeChange[K]>> ? K : never
}[keyof NodeChange]

/** The list isn't split into items. If two people change it, the later change replaces the earlier one. */
const WHOLE = undefined

/** The shape of a timeline, whose duration, playback mode and grid can be changed separately. */
const timeline = record((field) => (field === 'data' ? record(() => undefined) : undefined), ['id'])
const tracks = entries(({ id }) => idText(id))

const LISTS: Record<ListField, Shape | typeof WHOLE> = {
  textData: TEXT,

  symbolData: record((field) => (field === 'symbolOverrides' ? overrides : undefined)),
  componentPropAssignments: list(
    ({ defID }) => idText(defID),
    () => assignment,
  ),
  componentPropDefs: list(
    ({ id }) => idText(id),
    () => definition,
  ),
  variantPropSpecs: list(({ propDefId }) => idText(propDefId)),
  stateGroupPropertyValueOrders: list(({ property }) => String(property ?? '')),
  symbolLinks: list(({ uri }) => String(uri ?? '')),
  instanceOverrideStash: list(
    ({ overridePathOfSwappedInstance: path, componentKey }) => `${pathText(path)}~${componentKey ?? ''}`,
  ),
  componentPropRefs: WHOLE,

  variableSetModes: byId,
  variableDataValues: entries(({ modeID }) => idText(modeID)),
  // a variable collection that extends another one is identified by its own id
  variableModeBySetMap: entries(({ variableSetID, variableSetExtensionID }) =>
    idText(((variableSetExtensionID ?? variableSetID) as Fields | undefined)?.guid),
  ),
  parameterConsumptionMap: entries(({ variableField }) => String(variableField ?? '')),
  codeSyntax: entries(({ platform }) => String(platform ?? '')),
  variableScopes: WHOLE,

  gridRows: tracks,
  gridColumns: tracks,
  gridRowSizes: tracks,
  gridColumnSizes: tracks,
  guides: list(({ guid, axis, offset }) => idText(guid) ?? `${axis ?? ''}${offset ?? ''}`),

  // annotations have no id, so a changed text makes a new annotation
  annotations: list(({ labelV2, label, properties }) =>
    String(labelV2 || label || (properties as Fields[] | undefined)?.map(({ type }) => type).join(' ') || ''),
  ),
  annotationCategories: entries(({ id }) => idText(id), undefined, 'items'),
  annotationMeasurements: byId,

  // plugins that write to the same layer don't know of each other
  pluginData: list(pluginKey, (key) => RECORDS.get(key)),
  pluginRelaunchData: list(({ pluginID, command }) => `${pluginID ?? ''}/${command ?? ''}`),
  librarySubscriptions: list(({ libraryKey }) => String(libraryKey ?? '')),

  prototypeInteractions: byId,
  timelineDefinitions: entries(
    ({ id }) => idText(id),
    () => timeline,
  ),
  timelineAssignments: WHOLE,
  animationPresets: WHOLE,
  styleIdsForAnimation: byId,
  audioFills: byId,
  audioTracks: byId,
  audioBeatAnalyses: list(({ mediaHash }) => String(mediaHash ?? '')),

  // a layer's appearance, which users choose as a whole
  fillPaints: WHOLE,
  strokePaints: WHOLE,
  effects: WHOLE,
  layoutGrids: WHOLE,
  exportSettings: WHOLE,
  dashPattern: WHOLE,
  variableWidthPoints: WHOLE,
  transformModifiers: WHOLE,
  vectorData: WHOLE,
  textDecorationFillPaints: WHOLE,
  fontVariations: WHOLE,
  toggledOnOTFeatures: WHOLE,
  toggledOffOTFeatures: WHOLE,

  // fields that users don't edit directly
  guidPath: WHOLE,
  clearedFields: WHOLE,
  editScopeInfo: WHOLE,
  derivedTextData: WHOLE,
  derivedSymbolData: WHOLE,
  fillGeometry: WHOLE,
  strokeGeometry: WHOLE,
}

/** Lists whose items are found by their key, so that their order has no meaning. */
const LOOSE: ReadonlySet<string> = new Set<ListField>([
  'componentPropAssignments',
  'instanceOverrideStash',
  'variableDataValues',
  'variableModeBySetMap',
  'parameterConsumptionMap',
  'pluginData',
])

/** The shapes of all fields that are merged item by item. */
export const SHAPES: ReadonlyMap<string, Shape> = new Map(
  Object.entries(LISTS).flatMap(([field, shape]) => {
    if (shape === WHOLE) return []
    return [[field, LOOSE.has(field) ? { ...shape, isLoose: true } : shape]]
  }),
)

/** Returns how a field is split into items, or undefined if it is merged as one value. */
export const shapeOf = (field: string): Shape | undefined => SHAPES.get(field)

/** Returns the key of a part: the key of the item that contains it, and the part's own key. */
export const within = (at: string, key: string) => (at ? `${at}#${key}` : key)
