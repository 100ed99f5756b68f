/*
 * Reads and writes properties of nodes for plugins. An accessor holds the getter of a property,
 * optionally its setter, and the engine fields that the getter needs; ACCESSORS lists the ones
 * that need special handling, and createPropertyAccessor supplies the rest. For reading, only the
 * listed fields are fetched and the getter converts them. For writing, setProp fetches the whole
 * node, ignores unchanged values and then calls the setter. The accessor cache and the last list
 * of names are shared by all plugins, so they hold nothing that belongs to one context or node.
 */
import { deepEqual } from '../../../../shared/document/schema-values.ts'
import { addsRowsAutomatically } from '../../../../shared/geometry/grid-tracks.ts'
import { roundRotation } from '../../../../shared/geometry/matrix.ts'
import { requireOneOf } from '../../../../shared/properties/index.ts'
import { replaceChangedCharacters } from '../../../../shared/text/edit-text.ts'
import { type PluginContext, refuse, validatePropertyValue } from './context.ts'
import {
  complexStrokeToApi,
  setComplexStroke,
  setTransformModifiers,
  setWidthProfile,
  transformModifiersToApi,
  widthProfileToApi,
} from './drawing.ts'
import { measurementsOf } from './measurements.ts'
import { keyframesOf, setKeyframes, timelinesOf } from './motion.ts'
import { animationStylesOf, setAnimationStyles } from './motion-styles.ts'
import { apiType, DOCUMENT_ID, findHandle, parentIdOf, readNode, requireNode, writeFields } from './nodes.ts'
import {
  type Accessor,
  absoluteBounds,
  annotations,
  backgrounds,
  children,
  componentPropertiesToApi,
  cornerRadius,
  cornerRadiusAccessor,
  createPropertyAccessor,
  devStatus,
  type Field,
  fills,
  getDetachedComponentInfo,
  gridAnchorAccessor,
  gridCountAccessor,
  gridTrackSizesAccessor,
  POSITION_FIELDS,
  paddingPairAccessor,
  readOnlyAccessor,
  selection,
  strokeCap,
  strokeWeight,
  styleIdAccessor,
  TEXT_WRAP_STYLES,
  textPropertyAccessor,
  transformOnPage,
} from './property-accessors.ts'
import { reactionsToApi } from './reactions.ts'
import { RANGE_FIELDS, requireTextWithinLimit } from './text.ts'
import { effectsFromApi, effectToApi, layoutGridsFromApi, layoutGridToApi } from './values/effects.ts'
import { matrixFromApi, matrixToApi, paintsFromApi, paintsToApi } from './values/paints.ts'
import { apiFieldName } from './variables.ts'

/** Maximum length of a node's name. Lists of layers would need seconds to show longer names. */
const MAX_NAME_LENGTH = 100_000

/**
 * A getter may only use the node fields that its accessor lists, because getProp fetches no
 * others; an accessor without a list gets the whole node. One without a setter is read-only. Text
 * range properties are spread in without 'fills', since a later key would replace the general
 * fills accessor.
 */
const ACCESSORS: Readonly<Record<string, Accessor>> = {
  type: readOnlyAccessor((_it, node) => apiType(node), 'isStateGroup'),
  parent: readOnlyAccessor((context, node) => findHandle(context, parentIdOf(node)), 'parentIndex'),
  children,
  name: {
    fields: ['name'],
    get: (_it, node) => node.name ?? '',
    set(context, node, value) {
      if (typeof value !== 'string') return refuse('in set_name: Expected a string')
      if (value.length > MAX_NAME_LENGTH)
        refuse(`in set_name: A name holds at most ${MAX_NAME_LENGTH} characters`)
      // Turning off autoRename keeps the name from being replaced when the characters of a text
      // change later.
      writeFields(context, node.guid, { name: value, autoRename: false }, 'name')
    },
  },
  width: readOnlyAccessor((_it, { size }) => size?.x ?? 0, 'size'),
  height: readOnlyAccessor((_it, { size }) => size?.y ?? 0, 'size'),
  relativeTransform: {
    fields: ['transform'],
    get: (_it, { transform }) => matrixToApi(transform),
    set(context, node, value) {
      // The check below uses the determinant, the factor by which the transform scales areas. With
      // m00 = 2, m11 = 3 and zeros elsewhere it is 6, which passes. With 1, 2 in the first row and
      // 2, 4 in the second it is 1 × 4 − 2 × 2 = 0, which is refused. Mirroring makes it negative,
      // hence Math.abs.
      const transform = roundRotation(matrixFromApi(value, 'in set_relativeTransform'))
      // Refuse a transform that reduces the layer to a line or point. The user couldn't select such a layer any more,
      // or rotate it back.
      if (Math.abs(transform.m00 * transform.m11 - transform.m01 * transform.m10) < 1e-9)
        refuse('in set_relativeTransform: Expected a Transform that leaves the layer an area')
      writeFields(context, node.guid, { transform }, 'relativeTransform')
    },
  },
  absoluteTransform: readOnlyAccessor(
    (context, node) => matrixToApi(transformOnPage(context, node)),
    ...POSITION_FIELDS,
  ),
  absoluteBoundingBox: absoluteBounds,
  boundVariables: readOnlyAccessor((context, { guid }) => {
    // Targets that contain a dot or a bracket are paths into a nested value, not properties of the
    // node itself, so they are left out here.
    const bound = context.ed.engine.boundVariables(guid).filter(({ target }) => !/[.[]/.test(target))
    return Object.fromEntries(
      bound.map(({ target, variable }) => [apiFieldName(target), { type: 'VARIABLE_ALIAS', id: variable }]),
    )
  }, 'name'),
  explicitVariableModes: readOnlyAccessor((context, { guid }) => {
    // Collections for which this node has no mode of its own are left out, so plugins see only
    // what was set on the node.
    const chosen = context.ed.engine.variableModes(guid).filter(({ explicitModeId }) => explicitModeId)
    return Object.fromEntries(
      chosen.map(({ collectionId, explicitModeId }) => [collectionId, explicitModeId]),
    )
  }, 'name'),
  annotations,
  devStatus,

  fills,
  strokes: {
    fields: ['strokePaints'],
    get: (_it, { strokePaints }) => paintsToApi(strokePaints),
    // The current paints are available here because setProp passes the complete node.
    set: (context, node, value) =>
      writeFields(
        context,
        node.guid,
        { strokePaints: paintsFromApi(value, 'strokes', node.strokePaints) },
        'strokes',
      ),
  },
  effects: {
    fields: ['effects'],
    // The engine may leave the field out. Plugins then get an empty array, never undefined.
    get: (_it, { effects = [] }) => effects.map(effectToApi),
    set: (context, node, value) =>
      writeFields(context, node.guid, { effects: effectsFromApi(value, node) }, 'effects'),
  },
  layoutGrids: {
    fields: ['layoutGrids'],
    get: (_it, { layoutGrids = [] }) => layoutGrids.map(layoutGridToApi),
    set: (context, node, value) =>
      writeFields(
        context,
        node.guid,
        { layoutGrids: layoutGridsFromApi(value, node.layoutGrids) },
        'layoutGrids',
      ),
  },
  fillStyleId: styleIdAccessor('fillStyleId', 'styleIdForFill', 'FILL'),
  strokeStyleId: styleIdAccessor('strokeStyleId', 'styleIdForStrokeFill', 'STROKE'),
  textStyleId: styleIdAccessor('textStyleId', 'styleIdForText', 'TEXT'),
  effectStyleId: styleIdAccessor('effectStyleId', 'styleIdForEffect', 'EFFECT'),
  gridStyleId: styleIdAccessor('gridStyleId', 'styleIdForGrid', 'GRID'),
  strokeWeight,
  strokeCap,
  complexStrokeProperties: { get: complexStrokeToApi, set: setComplexStroke },
  variableWidthStrokeProperties: { get: widthProfileToApi, set: setWidthProfile },
  transformModifiers: { get: transformModifiersToApi, set: setTransformModifiers },
  reactions: readOnlyAccessor((_it, node) => reactionsToApi(node), 'prototypeInteractions'),

  cornerRadius,
  topLeftRadius: cornerRadiusAccessor('topLeftRadius'),
  topRightRadius: cornerRadiusAccessor('topRightRadius'),
  bottomLeftRadius: cornerRadiusAccessor('bottomLeftRadius'),
  bottomRightRadius: cornerRadiusAccessor('bottomRightRadius'),

  horizontalPadding: paddingPairAccessor('horizontalPadding', 'paddingLeft', 'paddingRight'),
  verticalPadding: paddingPairAccessor('verticalPadding', 'paddingTop', 'paddingBottom'),
  gridRowCount: gridCountAccessor('rows', 'gridRowCount'),
  gridColumnCount: gridCountAccessor('columns', 'gridColumnCount'),
  gridRowSizes: gridTrackSizesAccessor('rows', 'gridRowSizes'),
  gridColumnSizes: gridTrackSizesAccessor('columns', 'gridColumnSizes'),
  gridRowAnchorIndex: gridAnchorAccessor('rows', 'gridRowAnchorIndex'),
  gridColumnAnchorIndex: gridAnchorAccessor('columns', 'gridColumnAnchorIndex'),
  gridAutoTracks: {
    fields: ['gridAutoTracks'],
    get: (_it, node) => (addsRowsAutomatically(node) ? 'ROWS' : 'NONE'),
    set(context, node, value) {
      // stackMode isn't in the list of fields above, which covers only reading; the setter has it
      // because setProp reads the whole node. Writing the value that the getter already returns
      // doesn't reach this check, as setProp ignores it before.
      if (node.stackMode !== 'GRID')
        refuse("in set_gridAutoTracks: gridAutoTracks requires layoutMode === 'GRID'")
      if (value !== 'NONE' && value !== 'ROWS')
        return refuse(`in set_gridAutoTracks: invalid enum value '${String(value)}'`)
      writeFields(context, node.guid, { gridAutoTracks: value }, 'gridAutoTracks')
    },
  },
  detachedInfo: readOnlyAccessor(getDetachedComponentInfo, 'detachedSymbolId', 'isStateGroup'),

  characters: {
    fields: ['textData'],
    get: (_it, { textData }) => textData?.characters ?? '',
    // The length is checked while the arguments are evaluated, so a text that is too long is
    // refused before any new text data is computed. A node without text data starts from an empty
    // object.
    set: (context, node, value) =>
      writeFields(
        context,
        node.guid,
        { textData: replaceChangedCharacters(node.textData ?? {}, requireTextWithinLimit(value)) },
        'characters',
      ),
  },
  ...Object.fromEntries(
    Object.keys(RANGE_FIELDS)
      .filter((name) => name !== 'fills')
      .map((name) => [name, textPropertyAccessor(name)]),
  ),
  textWrapStyle: {
    fields: ['textWrapStyle'],
    get: (_it, { textWrapStyle = 'AUTO' }) => textWrapStyle,
    set(context, node, value) {
      const textWrapStyle = validatePropertyValue('textWrapStyle', () =>
        requireOneOf(value, TEXT_WRAP_STYLES),
      )
      writeFields(context, node.guid, { textWrapStyle }, 'textWrapStyle')
    },
  },

  key: readOnlyAccessor((context, { guid }) => {
    // The engine is asked to provide a key only if the node has none yet, so reading the property
    // again returns the existing one. If the engine provides none either, the result is an empty
    // string.
    const known = context.ed.engine.readNode(guid, { fields: ['key'] })?.key
    return known || context.ed.engine.ensureAssetKeys([guid])[0]?.key || ''
  }, 'key'),
  remote: readOnlyAccessor((_it, { sourceLibraryKey }) => Boolean(sourceLibraryKey), 'sourceLibraryKey'),
  description: {
    fields: ['description'],
    get: (_it, { description = '' }) => description,
    // null and undefined clear the description, and other values are converted, so 5 is stored as
    // '5'.
    set: (context, node, value) =>
      writeFields(context, node.guid, { description: String(value ?? '') }, 'description'),
  },
  componentPropertyDefinitions: readOnlyAccessor(
    (context, node) => componentPropertiesToApi(context, node, 'defaultValue'),
    'name',
  ),
  componentProperties: readOnlyAccessor(
    (context, node) => componentPropertiesToApi(context, node, 'value'),
    'name',
  ),

  manualKeyframeTracks: { fields: [], get: keyframesOf, set: setKeyframes },
  animationStyles: { fields: ['name'], get: animationStylesOf, set: setAnimationStyles },
  timelines: readOnlyAccessor(timelinesOf, 'name'),

  selection,
  backgrounds,
  measurements: readOnlyAccessor(measurementsOf, 'annotationMeasurements'),
}

/**
 * Must match the list of the same name in ops.ts. A property that is only listed here would pass
 * the check in setProp but then fail at context.write(), and one that is only listed there would
 * be refused in setProp.
 */
const DEV_PROPERTIES: readonly string[] = ['devStatus', 'annotations']

/**
 * null means that the name is known to have no accessor, while undefined means that it wasn't
 * looked up yet. Unknown names are therefore looked up only once, too.
 */
const accessorCache = new Map<string, Accessor | null>()
/**
 * Object.hasOwn matters because names come from plugins: 'toString' or 'constructor' would
 * otherwise return a function that every object inherits, instead of an accessor.
 */
function findAccessor(name: string): Accessor | null {
  let accessor = accessorCache.get(name)
  if (accessor === undefined)
    accessorCache.set(
      name,
      (accessor = Object.hasOwn(ACCESSORS, name) ? ACCESSORS[name] : createPropertyAccessor(name)),
    )
  return accessor
}

export function getProp(context: PluginContext, id: string, name: string): unknown {
  // Answered before requireNode, which would throw for exactly the nodes that this property is
  // meant to detect. The document itself never counts as removed.
  if (name === 'removed') return id !== DOCUMENT_ID && readNode(context, id, []) === null
  const accessor = findAccessor(name)
  // The accessor is looked up first, because it determines which fields to read. For an unknown
  // name the whole node is read and the result is undefined, but a missing node still throws.
  const node = requireNode(context, id, accessor?.fields)
  return accessor?.get(context, node)
}

/**
 * Remembers just the latest list of names, which helps when a plugin reads the same properties of
 * many nodes in a row. The names are compared as one string, so the same names in another order
 * are looked up again.
 */
let lastAsked: { names: string; accessors: [string, Accessor][]; fields?: Field[] } | null = null
function getAccessorsAndFields(commaSeparatedNames: string) {
  if (lastAsked?.names === commaSeparatedNames) return lastAsked
  const accessors = commaSeparatedNames.split(',').flatMap((name): [string, Accessor][] => {
    const accessor = findAccessor(name)
    return accessor ? [[name, accessor]] : []
  })
  // A single accessor without a list of fields forces reading the whole node. Otherwise the lists
  // are merged without duplicates: 'width,height,name' needs only size and name.
  const fields = accessors.every(([, accessor]) => accessor.fields)
    ? [...new Set(accessors.flatMap(([, accessor]) => accessor.fields!))]
    : undefined
  lastAsked = { names: commaSeparatedNames, accessors, fields }
  return lastAsked
}

/**
 * Returns several properties of a node at once. Properties that can't be read are left out. The plugin only gets their
 * errors when it reads them one by one.
 */
export function getProps(
  context: PluginContext,
  id: string,
  commaSeparatedNames: string,
): Record<string, unknown> {
  const { accessors, fields } = getAccessorsAndFields(commaSeparatedNames)
  const node = readNode(context, id, fields)
  const values: Record<string, unknown> = {}
  // A missing node gives an empty object here, unlike in getProp, which throws.
  if (!node) return values
  for (const [name, accessor] of accessors) {
    // The try is inside the loop, so one failing getter doesn't cost the plugin the other
    // properties.
    try {
      // undefined becomes null, so that a property without a value differs from one that was left
      // out because of an error.
      values[name] = accessor.get(context, node) ?? null
    } catch {
      // leave this property out: the plugin gets the error when it reads the property by itself
    }
  }
  return values
}

/**
 * The order of the checks decides which error a plugin gets: first Dev Mode, then a missing node,
 * an unknown property and a read-only one. Only then is the value compared, so even writing back
 * the same width is refused, while writing back the same x in an instance is ignored.
 */
export function setProp(context: PluginContext, id: string, name: string, value: unknown): void {
  if (context.editorType === 'dev' && !DEV_PROPERTIES.includes(name))
    refuse(`Cannot write to node ${id} in Dev Mode`)
  // Reads all fields, because setters may need more than the ones listed for the getter, such as
  // the current paints or the stack mode.
  const node = requireNode(context, id)
  const accessor = findAccessor(name)
  if (!accessor) return refuse(`object is not extensible: cannot set '${name}'`)
  if (!accessor.set)
    return refuse(`Cannot assign to read only property '${name}' of object '${apiType(node)}'`)
  // setting the name of a text turns off automatic naming, even if the name stays the same
  const names = name === 'name' && node.autoRename
  // Ignore unchanged values. Plugins that process many layers often write them back, even to properties that are
  // read-only here.
  if (!names && deepEqual(accessor.get(context, node), value)) return
  accessor.set(context, node, value)
}
