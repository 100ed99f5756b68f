/**
 * What names the items of each list that a layer has. People who change different items don't get in each other's way:
 * rooms, work offline, Undo and branches all ask here. A new list in the schema doesn't compile until it has its row.
 */
import { isObject } from '../json.ts'
import type { ModelField, NodeChange, PluginData, SchemaModel } from '../schema/index.ts'
import { SOCIAL_KEYS, SOCIAL_PLUGIN_ID } from '../social/records.ts'
import { idText } from '../variables/values.ts'

export type Fields = Record<string, unknown>
export type Parts = Map<string, unknown>
/** What the schema says of a value; without a type it isn't the schema's. */
export type ValueType = Pick<ModelField, 'type' | 'isArray'>

/** How a value falls into parts. A part without a shape of its own is an item. */
export interface Shape {
  split(value: unknown): Parts
  /** `like` gives what lies outside the parts. */
  join(parts: Parts, like: unknown): unknown
  inner(key: string): Shape | undefined
  /** Of a part, when the whole has the type `of`. */
  typeOf(key: string, of: ValueType, model: SchemaModel): ValueType
  /** People see the order of the parts. */
  isOrdered?: true
  /** Nobody does: two people's changes leave them in one order in all copies. */
  isLoose?: true
}

/** One item, but of letters: what two people do to them is merged by the text that both began with. */
export const TEXT: Shape = {
  split: () => new Map(),
  join: () => undefined,
  inner: () => undefined,
  typeOf: (_, of) => of,
}

/** An empty list is an item: as an instance's change it says something else than no list. */
export const EMPTY = '-'

type KeyOf = (item: Fields) => string | null

function list(keyOf: KeyOf, inner: Shape['inner'] = () => undefined): Shape {
  return {
    split(value) {
      const parts: Parts = new Map()
      if (Array.isArray(value) && value.length === 0) return parts.set(EMPTY, true)
      let repeats = 0
      for (const each of Array.isArray(value) ? value : []) {
        if (each == null) continue
        const key = keyOf(each) ?? ''
        // items without a name, or with another's, go by their place among those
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

/** A record that only holds a list. */
function entries(keyOf: KeyOf, inner?: Shape['inner'], field = 'entries'): Shape {
  const items = list(keyOf, inner)
  return {
    split: (value) => items.split((value as Fields | undefined)?.[field]),
    join: (parts, like) => ({ ...(like as Fields), [field]: items.join(parts, undefined) }),
    inner: items.inner,
    typeOf: (key, of, model) => items.typeOf(key, fieldIn(of, field, model), model),
  }
}

/** `place`: fields that say which record this is. */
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

/** An override holds a layer's fields, with items of their own. */
const override = record((field) => shapeOf(field), ['guidPath', 'overrideLevel'])
const changedLayers = list(
  ({ guidPath, overrideLevel }) => `${pathText(guidPath)}~${overrideLevel ?? ''}`,
  () => override,
)
const overrides: Shape = {
  ...changedLayers,
  // an instance with an empty list is as its component, too
  split: (value) => changedLayers.split((value as unknown[] | undefined)?.length ? value : undefined),
  isLoose: true,
}

const pathText = (path: unknown) => (path as NodeChange['guidPath'])?.guids?.map(idText).join(';') ?? ''

/** A component property or an instance's value of it: a text in `field` is merged by letter, the rest is one piece. */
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
    // a variable may have come in its place
    return text && held ? { ...rest, [field]: { ...held, textValue: text } } : rest
  },
  inner: (key) => (key === 'text' ? TEXT : undefined),
  typeOf: (key, of) => (key === 'text' ? { type: 'TextData', isArray: false } : of),
})
const assignment = holdingText('value')
const definition = holdingText('initialValue')

// ---------------------------------------------------------------- records in JSON

/** Our own records are flat: what lies deeper came from anybody, and would take walks through it down. */
const DEEPEST = 8
const isFlat = (value: unknown, left = DEEPEST): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (left > 0 && Object.values(value).every((each) => isFlat(each, left - 1)))

/** Other than in the schema's records, null is a value here. */
const members: Shape = {
  split: (value) => new Map(Object.entries(value as Fields)),
  join: (parts) => Object.fromEntries(parts),
  inner: () => undefined,
  typeOf: () => ({ isArray: false }),
}

/** Names a value that can't be taken apart. */
const PIECE = ''

/** What is kept as JSON, with parts as `held` has them. Where others wrote something else there, that is one piece. */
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
/** The fields of a layer that are lists or records around one. */
type ListField = {
  [K in keyof NodeChange]-?: true extends HoldsList<NonNullable<NodeChange[K]>> ? K : never
}[keyof NodeChange]

/** The list counts as one value: the later one wins. */
const WHOLE = undefined

/** A timeline's length, its way to play and its grid are set by themselves. */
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
  // a collection that extends another goes by its own id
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

  // a note has no id: who changes its words writes another one
  annotations: list(({ labelV2, label, properties }) =>
    String(labelV2 || label || (properties as Fields[] | undefined)?.map(({ type }) => type).join(' ') || ''),
  ),
  annotationCategories: entries(({ id }) => idText(id), undefined, 'items'),
  annotationMeasurements: byId,

  // two plugins that write on one layer don't know of each other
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

  // how a layer looks, which people choose as a whole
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

  // nobody writes into these by hand
  guidPath: WHOLE,
  clearedFields: WHOLE,
  editScopeInfo: WHOLE,
  derivedTextData: WHOLE,
  derivedSymbolData: WHOLE,
  fillGeometry: WHOLE,
  strokeGeometry: WHOLE,
}

/** What is looked up by its name, wherever it stands. */
const LOOSE: ReadonlySet<string> = new Set<ListField>([
  'componentPropAssignments',
  'instanceOverrideStash',
  'variableDataValues',
  'variableModeBySetMap',
  'parameterConsumptionMap',
  'pluginData',
])

/** The fields that have named items. */
export const SHAPES: ReadonlyMap<string, Shape> = new Map(
  Object.entries(LISTS).flatMap(([field, shape]) => {
    if (shape === WHOLE) return []
    return [[field, LOOSE.has(field) ? { ...shape, isLoose: true } : shape]]
  }),
)

/** How a layer's field falls into items; undefined for one that counts as one value. */
export const shapeOf = (field: string): Shape | undefined => SHAPES.get(field)

export const within = (at: string, key: string) => (at ? `${at}#${key}` : key)
