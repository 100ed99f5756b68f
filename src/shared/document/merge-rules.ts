/**
 * Defines how the items of each list in a layer are identified. If two people change different items of a list, they
 * don't overwrite each other's work. Live sessions, offline work, undo and branches all use this table. A new list in
 * the schema doesn't compile until `MERGE_RULES` has an entry for it.
 */
import { isObject } from '../json.ts'
import type { ModelField, NodeChange, PluginData, SchemaModel } from '../schema/index.ts'
import { SOCIAL_KEYS, SOCIAL_PLUGIN_ID } from '../social/post-data.ts'
import { idText } from '../variables/values.ts'

export type Fields = Record<string, unknown>
export type PartsByKey = Map<string, unknown>
/** The schema type of a value. Without `type`, the schema doesn't describe the value. */
export type SchemaValueType = Pick<ModelField, 'type' | 'isArray'>

/**
 * Describes how a field's value is split into parts, so that changes of different parts can be merged. A part for which
 * `inner` returns no shape is an item, which is only replaced as a whole.
 */
export interface MergeShape {
  split(value: unknown): PartsByKey
  /** Joins the parts to a value. Fields that don't belong to any part are taken from `like`. */
  join(parts: PartsByKey, like: unknown): unknown
  /** Returns the shape of a part, or undefined if the part isn't split any further. */
  inner(key: string): MergeShape | undefined
  /** Returns the schema type of the part with this key. `of` is the schema type of the whole value. */
  typeOf(key: string, of: SchemaValueType, model: SchemaModel): SchemaValueType
  /** The order of the parts matters to users. */
  isOrdered?: true
  /**
   * The order of the parts has no meaning. Parts that two people added are sorted, so that all clients end with the
   * same order.
   */
  isLoose?: true
}

/** A text. It counts as one item, but if two people change it, their characters are merged. */
export const TEXT_SHAPE: MergeShape = {
  split: () => new Map(),
  join: () => undefined,
  inner: () => undefined,
  typeOf: (_, of) => of,
}

/**
 * The key that represents an empty list. An override with an empty list replaces the component's list, while an
 * override without the list doesn't.
 */
export const EMPTY_LIST_KEY = '-'

/** Returns the text that identifies a list item. */
type KeyOf = (item: Fields) => string | null

/** Returns the shape of a list whose items are identified by `keyOf`. */
function createListShape(keyOf: KeyOf, itemShapeOf: MergeShape['inner'] = () => undefined): MergeShape {
  return {
    split(value) {
      const parts: PartsByKey = new Map()
      if (Array.isArray(value) && value.length === 0) return parts.set(EMPTY_LIST_KEY, true)
      let repeats = 0
      for (const each of Array.isArray(value) ? value : []) {
        if (each == null) continue
        const key = keyOf(each) ?? ''
        // items without a key, or with the key of an earlier one, are numbered
        parts.set(parts.has(key) ? `${key}+${++repeats}` : key, each)
      }
      return parts
    },
    join: (parts) => [...parts].flatMap(([key, part]) => (key === EMPTY_LIST_KEY ? [] : [part])),
    inner: (key) => (key === EMPTY_LIST_KEY ? undefined : itemShapeOf(key)),
    typeOf: (_, { type }) => ({ type, isArray: false }),
    isOrdered: true,
  }
}

const typeOfField = (of: SchemaValueType, field: string, model: SchemaModel): SchemaValueType =>
  (of.type && model.definition(of.type).byName.get(field)) || { isArray: false }

/** Returns the shape of a record that only wraps a list, which is in the field `listField`. */
function createWrappedListShape(
  keyOf: KeyOf,
  itemShapeOf?: MergeShape['inner'],
  listField = 'entries',
): MergeShape {
  const items = createListShape(keyOf, itemShapeOf)
  return {
    split: (value) => items.split((value as Fields | undefined)?.[listField]),
    join: (parts, like) => ({ ...(like as Fields), [listField]: items.join(parts, undefined) }),
    inner: items.inner,
    typeOf: (key, of, model) => items.typeOf(key, typeOfField(of, listField, model), model),
  }
}

/**
 * Returns the shape of a record whose fields are merged separately. The fields in `identifyingFields` identify the
 * record and are always kept.
 */
function createRecordShape(
  fieldShapeOf: MergeShape['inner'],
  identifyingFields: readonly string[] = [],
): MergeShape {
  return {
    split(value) {
      const parts: PartsByKey = new Map()
      for (const name in value as Fields) {
        const part = (value as Fields)[name]
        if (part != null && !identifyingFields.includes(name)) parts.set(name, part)
      }
      return parts
    },
    join(parts, like) {
      const own = identifyingFields.flatMap((name) => {
        const part = (like as Fields | undefined)?.[name]
        return part == null ? [] : [[name, part] as const]
      })
      return Object.fromEntries([...own, ...parts])
    },
    inner: fieldShapeOf,
    typeOf: (key, of, model) => typeOfField(of, key, model),
  }
}

const listById = createListShape(({ id }) => idText(id))

// ---------------------------------------------------------------- components

/**
 * The shape of an override, which contains fields of a layer. They are split in the same way as the layer's own fields.
 */
const override = createRecordShape((field) => mergeShapeOf(field), ['guidPath', 'overrideLevel'])
const changedLayers = createListShape(
  ({ guidPath, overrideLevel }) => `${pathText(guidPath)}~${overrideLevel ?? ''}`,
  () => override,
)
const overrides: MergeShape = {
  ...changedLayers,
  // for an instance, an empty list of overrides means the same as none
  split: (value) => changedLayers.split((value as unknown[] | undefined)?.length ? value : undefined),
  isLoose: true,
}

const pathText = (path: unknown) => (path as NodeChange['guidPath'])?.guids?.map(idText).join(';') ?? ''

/**
 * Returns the shape of a component property, or of an instance's value for it. A text in `valueField` is merged by
 * characters, and everything else is one item.
 */
const createPropertyShape = (valueField: 'value' | 'initialValue'): MergeShape => ({
  split(item) {
    const parts: PartsByKey = new Map()
    if (!item) return parts
    const { textValue, ...others } = ((item as Fields)[valueField] ?? {}) as Fields
    if (textValue == null) return parts.set('rest', item)
    return parts.set('rest', { ...item, [valueField]: others }).set('text', textValue)
  },
  join(parts, like) {
    const rest = (parts.get('rest') ?? like) as Fields
    const [text, held] = [parts.get('text'), rest[valueField] as Fields | undefined]
    // the text may have been replaced by a variable
    return text && held ? { ...rest, [valueField]: { ...held, textValue: text } } : rest
  },
  inner: (key) => (key === 'text' ? TEXT_SHAPE : undefined),
  typeOf: (key, of) => (key === 'text' ? { type: 'TextData', isArray: false } : of),
})
const assignment = createPropertyShape('value')
const definition = createPropertyShape('initialValue')

// ---------------------------------------------------------------- records stored as JSON

/**
 * JSON records are split into parts only up to this nesting depth. Our own records are flat. Deeply nested data comes
 * from other sources, and could overflow the stack of recursive functions.
 */
const MAX_JSON_DEPTH = 8
const isFlat = (value: unknown, left = MAX_JSON_DEPTH): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (left > 0 && Object.values(value).every((each) => isFlat(each, left - 1)))

/**
 * The shape of a JSON object, in which each property is an item. Unlike in the schema's records, null counts as a
 * value.
 */
const jsonObjectShape: MergeShape = {
  split: (value) => new Map(Object.entries(value as Fields)),
  join: (parts) => Object.fromEntries(parts),
  inner: () => undefined,
  typeOf: () => ({ isArray: false }),
}

/** The key of a JSON value that isn't split into parts. */
const WHOLE_VALUE_KEY = ''

/**
 * Returns the shape of plugin data that contains JSON. Its parts are those of the shape `contentShape`. If
 * `isKnownFormat` doesn't accept the parsed value, the data is one item.
 */
function createJsonDataShape(
  contentShape: MergeShape,
  isKnownFormat: (value: unknown) => boolean,
): MergeShape {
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
      return isKnownFormat(value) && isFlat(value)
        ? contentShape.split(value)
        : new Map([[WHOLE_VALUE_KEY, entry]])
    },
    join: (parts, like) =>
      parts.get(WHOLE_VALUE_KEY) ?? {
        ...(like as PluginData),
        value: JSON.stringify(contentShape.join(parts, undefined)),
      },
    inner: () => undefined,
    typeOf: () => ({ isArray: false }),
  }
}

const pluginKey = ({ pluginID, key }: PluginData) => `${pluginID ?? ''}/${key ?? ''}`
const socialKey = (key: string) => pluginKey({ pluginID: SOCIAL_PLUGIN_ID, key })
const JSON_SHAPES: ReadonlyMap<string, MergeShape> = new Map([
  [socialKey(SOCIAL_KEYS.post), createJsonDataShape(jsonObjectShape, isObject)],
  [
    socialKey(SOCIAL_KEYS.campaigns),
    createJsonDataShape(
      listById,
      (value) => Array.isArray(value) && value.every((each) => isObject(each) && each.id),
    ),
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
const timeline = createRecordShape(
  (field) => (field === 'data' ? createRecordShape(() => undefined) : undefined),
  ['id'],
)
const tracks = createWrappedListShape(({ id }) => idText(id))

const MERGE_RULES: Record<ListField, MergeShape | typeof WHOLE> = {
  textData: TEXT_SHAPE,

  symbolData: createRecordShape((field) => (field === 'symbolOverrides' ? overrides : undefined)),
  componentPropAssignments: createListShape(
    ({ defID }) => idText(defID),
    () => assignment,
  ),
  componentPropDefs: createListShape(
    ({ id }) => idText(id),
    () => definition,
  ),
  variantPropSpecs: createListShape(({ propDefId }) => idText(propDefId)),
  stateGroupPropertyValueOrders: createListShape(({ property }) => String(property ?? '')),
  symbolLinks: createListShape(({ uri }) => String(uri ?? '')),
  instanceOverrideStash: createListShape(
    ({ overridePathOfSwappedInstance: path, componentKey }) => `${pathText(path)}~${componentKey ?? ''}`,
  ),
  componentPropRefs: WHOLE,

  variableSetModes: listById,
  variableDataValues: createWrappedListShape(({ modeID }) => idText(modeID)),
  // a variable collection that extends another one is identified by `variableSetExtensionID`
  variableModeBySetMap: createWrappedListShape(({ variableSetID, variableSetExtensionID }) =>
    idText(((variableSetExtensionID ?? variableSetID) as Fields | undefined)?.guid),
  ),
  parameterConsumptionMap: createWrappedListShape(({ variableField }) => String(variableField ?? '')),
  codeSyntax: createWrappedListShape(({ platform }) => String(platform ?? '')),
  variableScopes: WHOLE,

  gridRows: tracks,
  gridColumns: tracks,
  gridRowSizes: tracks,
  gridColumnSizes: tracks,
  guides: createListShape(({ guid, axis, offset }) => idText(guid) ?? `${axis ?? ''}${offset ?? ''}`),

  // annotations have no id, so a changed text makes a new annotation
  annotations: createListShape(({ labelV2, label, properties }) =>
    String(labelV2 || label || (properties as Fields[] | undefined)?.map(({ type }) => type).join(' ') || ''),
  ),
  annotationCategories: createWrappedListShape(({ id }) => idText(id), undefined, 'items'),
  annotationMeasurements: listById,

  // each plugin has a separate entry, so two plugins that write to the same layer don't overwrite each other's data
  pluginData: createListShape(pluginKey, (key) => JSON_SHAPES.get(key)),
  pluginRelaunchData: createListShape(({ pluginID, command }) => `${pluginID ?? ''}/${command ?? ''}`),
  librarySubscriptions: createListShape(({ libraryKey }) => String(libraryKey ?? '')),

  prototypeInteractions: listById,
  timelineDefinitions: createWrappedListShape(
    ({ id }) => idText(id),
    () => timeline,
  ),
  timelineAssignments: WHOLE,
  animationPresets: WHOLE,
  styleIdsForAnimation: listById,
  audioFills: listById,
  audioTracks: listById,
  audioBeatAnalyses: createListShape(({ mediaHash }) => String(mediaHash ?? '')),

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
const UNORDERED_LISTS: ReadonlySet<string> = new Set<ListField>([
  'componentPropAssignments',
  'instanceOverrideStash',
  'variableDataValues',
  'variableModeBySetMap',
  'parameterConsumptionMap',
  'pluginData',
])

/** The shapes of all fields that are merged item by item. */
export const MERGE_SHAPES: ReadonlyMap<string, MergeShape> = new Map(
  Object.entries(MERGE_RULES).flatMap(([field, shape]) => {
    if (shape === WHOLE) return []
    return [[field, UNORDERED_LISTS.has(field) ? { ...shape, isLoose: true } : shape]]
  }),
)

/** Returns how a field is split into items, or undefined if it is merged as one value. */
export const mergeShapeOf = (field: string): MergeShape | undefined => MERGE_SHAPES.get(field)

/** Returns the key of a part: the key of the item that contains it, and the part's own key. */
export const joinKeys = (itemKey: string, partKey: string) => (itemKey ? `${itemKey}#${partKey}` : partKey)
