import { type NodeRecord, OK, type WrittenFields } from '../../../../../engine/index.ts'
import { annotationsOf, encodeNotes, type Note } from '../../../../shared/dev/notes.ts'
import { markWrites } from '../../../../shared/dev/review/mark.ts'
import { devStatusOf } from '../../../../shared/dev/statuses.ts'
import { isText } from '../../../../shared/document/kinds.ts'
import { isAutoRows, tracksOf } from '../../../../shared/geometry/grid-tracks.ts'
import { boundsOf, IDENTITY, type Matrix, multiply } from '../../../../shared/geometry/matrix.ts'
import { fieldsOf, needEnum, needNum, PROPERTIES, Reject } from '../../../../shared/properties/index.ts'
import { setCharacters } from '../../../../shared/text/text-data.ts'
import { MIXED } from '../../../machine/codec.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import {
  complexStrokeOf,
  modifiersOf,
  setComplexStroke,
  setModifiers,
  setWidthProfile,
  widthProfileOf,
} from './drawing.ts'
import { gridAnchor, placeInGrid, setGridCount, setGridSizes } from './grids.ts'
import { measurementsOf } from './measurements.ts'
import { keyframesOf, setKeyframes, stylesOn, timelinesOf } from './motion.ts'
import {
  ancestors,
  apiType,
  checkWrite,
  DOCUMENT,
  handleAt,
  handleOf,
  isPage,
  mustNode,
  parentIdOf,
  parentOf,
  readNode,
  TYPE_FIELDS,
  writeFields,
} from './nodes.ts'
import { reactionsOf } from './reactions.ts'
import { RANGE_FIELDS, setWholeText, wholeText } from './text.ts'
import { effectsFromApi, effectToApi, gridsFromApi, gridToApi } from './values/effects.ts'
import { fromTransform, paintFromApi, paintsFromApi, paintsToApi, rgb, toTransform } from './values/paints.ts'
import { fieldName } from './variables.ts'

type Field = keyof NodeRecord
interface Accessor {
  /** What `get` looks at; all fields without it. */
  fields?: readonly Field[]
  get(it: PluginContext, node: NodeRecord): unknown
  set?(it: PluginContext, node: NodeRecord, value: unknown): void
}

/** A value that a property of its own name doesn't take, in the interface's words. */
function checked<Value>(name: string, check: () => Value): Value {
  try {
    return check()
  } catch (error) {
    if (error instanceof Reject) refuse(`in set_${name}: ${error.message}`)
    throw error
  }
}
const numberFor = (name: string, value: unknown, ...range: [min?: number, max?: number]) =>
  checked(name, () => needNum(value, ...range))

// ---------------------------------------------------------------- what one named property holds

function named(name: string): Accessor | null {
  if (!Object.hasOwn(PROPERTIES, name)) return null
  const property = PROPERTIES[name]
  const { around } = property
  return {
    fields: [...property.fields, ...(around ? (['parentIndex'] as const) : [])],
    get: (it, node) => property.read(node, around ? parentOf(it, node, around) : null),
    set(it, node, value) {
      const { fields, rejected } = fieldsOf({ [name]: value ?? null }, node, parentOf(it, node))
      if (rejected.length > 0) refuse(`in set_${name}: ${rejected.map(({ reason }) => reason).join('; ')}`)
      writeFields(it, node.guid, fields as WrittenFields, name)
    },
  }
}

const paddingPair = (name: string, first: string, second: string): Accessor => ({
  fields: [...PROPERTIES[first].fields, ...PROPERTIES[second].fields],
  get(_it, node) {
    const [a, b] = [first, second].map((each) => PROPERTIES[each].read(node, null) ?? 0)
    return a === b ? a : MIXED
  },
  set(it, node, value) {
    const { fields, rejected } = fieldsOf({ [first]: value, [second]: value }, node, null)
    if (rejected.length > 0) refuse(`in set_${name}: ${rejected.map(({ reason }) => reason).join('; ')}`)
    writeFields(it, node.guid, fields as WrittenFields, name)
  },
})

// ---------------------------------------------------------------- corners

const CORNERS = {
  topLeftRadius: 'rectangleTopLeftCornerRadius',
  topRightRadius: 'rectangleTopRightCornerRadius',
  bottomRightRadius: 'rectangleBottomRightCornerRadius',
  bottomLeftRadius: 'rectangleBottomLeftCornerRadius',
} as const
const CORNER_FIELDS = Object.values(CORNERS)
const OF_CORNERS = ['cornerRadius', 'rectangleCornerRadiiIndependent', ...CORNER_FIELDS] as const
const allCorners = (radius: number) => Object.fromEntries(CORNER_FIELDS.map((field) => [field, radius]))

const cornerRadius: Accessor = {
  fields: OF_CORNERS,
  get(_it, node) {
    if (!node.rectangleCornerRadiiIndependent) return node.cornerRadius ?? 0
    const radii = CORNER_FIELDS.map((field) => node[field] ?? 0)
    return radii.every((radius) => radius === radii[0]) ? radii[0] : MIXED
  },
  set(it, node, value) {
    const radius = numberFor('cornerRadius', value, 0)
    const fields = { cornerRadius: radius, ...allCorners(radius), rectangleCornerRadiiIndependent: false }
    writeFields(it, node.guid, fields, 'cornerRadius')
  },
}

const corner = (name: keyof typeof CORNERS): Accessor => ({
  fields: OF_CORNERS,
  get: (_it, node) => (node.rectangleCornerRadiiIndependent ? node[CORNERS[name]] : node.cornerRadius) ?? 0,
  set(it, node, value) {
    const radius = numberFor(name, value, 0)
    const others = node.rectangleCornerRadiiIndependent ? {} : allCorners(node.cornerRadius ?? 0)
    const fields = { ...others, [CORNERS[name]]: radius, rectangleCornerRadiiIndependent: true }
    writeFields(it, node.guid, fields, name)
  },
})

// ---------------------------------------------------------------- styles

const styleRef = (name: string, field: Field, target: string): Accessor => ({
  fields: [field],
  get: (_it, node) => (node[field] as { guid?: string } | undefined)?.guid ?? '',
  set(it, node, value) {
    if (typeof value !== 'string') return refuse(`in set_${name}: Expected a string`)
    it.write()
    const refs = [node.guid]
    const { engine } = it.ed
    const side = target === 'FILL' || target === 'STROKE' ? { target } : {}
    const had = (node[field] as { guid?: string } | undefined)?.guid
    if (!value && !had) return
    const status = value
      ? engine.command('APPLY_STYLE', { refs, style: value, ...side })
      : engine.command('DETACH_STYLE', { refs, target })
    if (status !== OK) refuse(`in set_${name}: no style ${value}`)
  },
})

// ---------------------------------------------------------------- places on the page

function absoluteMatrix(it: PluginContext, node: NodeRecord): Matrix {
  let matrix = node.transform ?? IDENTITY
  for (let at = parentOf(it, node, ['transform', 'parentIndex']); at && !isPage(at); ) {
    matrix = multiply(at.transform ?? IDENTITY, matrix)
    at = parentOf(it, at, ['transform', 'parentIndex'])
  }
  return matrix
}
const PLACED = ['transform', 'parentIndex'] as const

const absoluteBounds: Accessor = {
  fields: [...PLACED, 'size'],
  get(it, node) {
    if (isPage(node) || node.type === 'DOCUMENT') return null
    const { x = 0, y = 0 } = node.size ?? {}
    return boundsOf(absoluteMatrix(it, node), 0, 0, x, y)
  },
}

// ---------------------------------------------------------------- components

const PROPERTY_TYPES: Readonly<Record<string, string>> = { BOOL: 'BOOLEAN' }

function componentProperties(it: PluginContext, { guid }: NodeRecord, of: 'value' | 'defaultValue') {
  const { properties = [] } = it.ed.engine.componentInfo(guid) ?? {}
  return Object.fromEntries(
    properties.map((each) => {
      const type = PROPERTY_TYPES[each.type] ?? each.type
      const isVariant = each.type === 'VARIANT'
      const value = of === 'defaultValue' && isVariant ? each.variantOptions?.[0] : each.value
      return [each.apiName, { type, [of]: value, ...(isVariant && { variantOptions: each.variantOptions }) }]
    }),
  )
}

const MOST_LEVELS = 64

/** Where a detached instance came from. */
function detachedInfo(it: PluginContext, node: NodeRecord): unknown {
  const from = node.detachedSymbolId
  if (node.type === 'INSTANCE' || node.type === 'SYMBOL' || node.isStateGroup || !from) return null
  if (from.assetRef?.key) return { type: 'library', componentKey: from.assetRef.key }
  const main = from.guid ? readNode(it, from.guid, ['key', 'sourceLibraryKey', 'parentIndex']) : null
  const local = { type: 'local', componentId: from.guid ?? null }
  let key: string | undefined
  for (let at = main, level = 0; at && level < MOST_LEVELS; level++) {
    key ??= at.key || undefined
    if (at.sourceLibraryKey) return key ? { type: 'library', componentKey: key } : local
    at = parentOf(it, at, ['key', 'sourceLibraryKey', 'parentIndex'])
  }
  return local
}

// ---------------------------------------------------------------- the table

const WRAPS = ['AUTO', 'BALANCE', 'PRETTY'] as const

const fontField = (name: string): Accessor => ({
  get: (it, node) => wholeText(it, node, name),
  ...(RANGE_FIELDS[name].write && { set: (it, node, value) => setWholeText(it, node, name, value) }),
})

/** Paints of a text's letters may differ. */
const fills: Accessor = {
  get: (it, node) => (isText(node.type) ? wholeText(it, node, 'fills') : paintsToApi(node.fillPaints)),
  set(it, node, value) {
    if (isText(node.type)) setWholeText(it, node, 'fills', value)
    else writeFields(it, node.guid, { fillPaints: paintsFromApi(value, 'fills', node.fillPaints) }, 'fills')
  },
}

const strokeWeight: Accessor = {
  fields: [
    'strokeWeight',
    'borderStrokeWeightsIndependent',
    'borderTopWeight',
    'borderRightWeight',
    'borderBottomWeight',
    'borderLeftWeight',
  ],
  get(_it, node) {
    const { strokeWeight: common = 1 } = node
    if (!node.borderStrokeWeightsIndependent) return common
    const sides = [
      node.borderTopWeight,
      node.borderRightWeight,
      node.borderBottomWeight,
      node.borderLeftWeight,
    ]
    return sides.every((side) => (side ?? common) === (sides[0] ?? common)) ? (sides[0] ?? common) : MIXED
  },
  set: (it, node, value) =>
    writeFields(
      it,
      node.guid,
      { strokeWeight: numberFor('strokeWeight', value, 0), borderStrokeWeightsIndependent: false },
      'strokeWeight',
    ),
}

/** Ends of lines, which may be two. */
const CAPS = ['NONE', 'ROUND', 'SQUARE', 'ARROW', 'TRIANGLE', 'CIRCLE', 'DIAMOND', 'BAR'] as const
const strokeCap: Accessor = {
  fields: ['strokeCap'],
  get(it, node) {
    const ends = it.ed.engine.endCaps(node.guid)
    if (!ends) return node.strokeCap ?? 'NONE'
    return ends.start === ends.end ? ends.start : MIXED
  },
  set(it, node, value) {
    const cap = checked('strokeCap', () => needEnum(value, CAPS))
    if (!it.ed.engine.endCaps(node.guid)) return writeFields(it, node.guid, { strokeCap: cap }, 'strokeCap')
    it.write()
    checkWrite(it.ed.engine.command('SET_END_CAPS', { refs: [node.guid], start: cap, end: cap }), 'strokeCap')
  },
}

const children: Accessor = {
  get(it, node) {
    const { engine } = it.ed
    const ids = readNode(it, node.guid, [], true)?.childIds ?? []
    const listed = node.guid === DOCUMENT ? engine.pages().map(({ guid }) => guid) : ids
    return engine.readNodes(listed, { fields: [...TYPE_FIELDS], rough: true }).map(handleOf)
  },
  fields: [],
}

const selection: Accessor = {
  fields: [],
  get(it, { guid }) {
    const { pageId, refs } = it.ed.engine.getSelection()
    return pageId === guid ? refs.map((id) => handleAt(it, id)).filter((node) => node !== null) : []
  },
  set(it, page, value) {
    if (!Array.isArray(value)) return refuse('in set_selection: Expected an array of nodes')
    const ids = value.filter((id): id is string => typeof id === 'string')
    for (const id of ids) {
      const node = mustNode(it, id, ['parentIndex'])
      const [top] = [node, ...ancestors(it, node)].reverse()
      if (top?.guid !== page.guid) refuse(`in set_selection: Node ${id} is not on page ${page.name ?? ''}`)
    }
    if (it.ed.engine.getSelection().pageId === page.guid) it.ed.engine.setSelection(ids)
  },
}

/** A page's colour as the one paint that it is. */
const backgrounds: Accessor = {
  get: (_it, { backgroundColor, backgroundOpacity = 1, backgroundEnabled = true }) => [
    {
      type: 'SOLID',
      visible: backgroundEnabled,
      opacity: backgroundOpacity,
      blendMode: 'NORMAL',
      color: backgroundColor ? rgb(backgroundColor) : { r: 0.961, g: 0.961, b: 0.961 },
      boundVariables: {},
    },
  ],
  set(it, node, value) {
    const [paint, ...more] = Array.isArray(value) ? (value as unknown[]) : []
    if (!isObject(paint) || paint.type !== 'SOLID' || more.length > 0)
      return refuse('in set_backgrounds: Page backgrounds must be a single solid paint')
    const { color, opacity, visible } = paintFromApi(paint, 'backgrounds[0]')
    const fields = { backgroundColor: color, backgroundOpacity: opacity, backgroundEnabled: visible }
    writeFields(it, node.guid, fields, 'backgrounds')
  },
}

const STATUS_NAMES: Readonly<Record<string, string>> = { BUILD: 'READY_FOR_DEV', COMPLETED: 'COMPLETED' }

const devStatus: Accessor = {
  fields: ['sectionStatusInfo'],
  get(_it, { sectionStatusInfo: info }) {
    const type = STATUS_NAMES[devStatusOf(info?.status) ?? '']
    return type ? { type, ...(info?.description && { description: info.description }) } : null
  },
  set(it, node, value) {
    const asked = isObject(value) ? value.type : null
    const status = Object.keys(STATUS_NAMES).find((each) => STATUS_NAMES[each] === asked)
    if (value != null && !status)
      refuse("in set_devStatus: Expected {type: 'READY_FOR_DEV' | 'COMPLETED', description?} or null")
    const description =
      isObject(value) && typeof value.description === 'string' ? value.description : undefined
    const target = { ...node, id: node.guid, name: node.name ?? '' }
    const { writes } = markWrites(
      [target],
      (status ?? null) as 'BUILD' | 'COMPLETED' | null,
      { description },
      Date.now(),
    )
    for (const { id, fields } of writes) writeFields(it, id, fields, 'devStatus')
  },
}

const annotations: Accessor = {
  get: (_it, node) =>
    (node.annotations ?? []).map(({ labelV2, properties = [], categoryId }, i) => ({
      label: annotationsOf(node)[i].text,
      ...(labelV2 && { labelMarkdown: labelV2 }),
      properties: properties.map(({ type }) => ({ type })),
      ...(categoryId && { categoryId }),
    })),
  set(it, node, value) {
    if (!Array.isArray(value)) return refuse('in set_annotations: Expected an array of annotations')
    const notes = value.map((given: unknown, i): Note => {
      if (!isObject(given))
        return refuse(`in set_annotations: annotations[${i}]: expected an Annotation object`)
      const { label, labelMarkdown, properties, categoryId } = given
      const types = (Array.isArray(properties) ? properties : []).map((each) =>
        isObject(each) ? each.type : null,
      )
      return {
        markdown: String(labelMarkdown ?? label ?? ''),
        properties: types.filter((type) => typeof type === 'string') as Note['properties'],
        categoryId: typeof categoryId === 'string' ? categoryId : null,
      }
    })
    writeFields(it, node.guid, { annotations: encodeNotes(notes) }, 'annotations')
  },
}

const only = (get: Accessor['get'], ...fields: Field[]): Accessor => ({
  get,
  ...(fields.length > 0 && { fields }),
})
const gridCount = (axis: 'rows' | 'columns', name: string): Accessor => ({
  get: (_it, node) => (node.stackMode === 'GRID' ? tracksOf(node, axis).length : 0),
  set: (it, node, value) => setGridCount(it, node, axis, name, value),
})
const gridSizes = (axis: 'rows' | 'columns', name: string): Accessor => ({
  get: (_it, node) =>
    tracksOf(node, axis).map(({ sizing: { type, value } }) => (type === 'HUG' ? { type } : { type, value })),
  set: (it, node, value) => setGridSizes(it, node, axis, name, value),
})
const anchor = (axis: 'rows' | 'columns', name: string): Accessor => ({
  get: (it, node) => gridAnchor(node, parentOf(it, node), axis),
  set: (it, node, value) => placeInGrid(it, node, { [axis]: value }, `set_${name}`),
})

const PROPS: Readonly<Record<string, Accessor>> = {
  type: only((_it, node) => apiType(node), 'isStateGroup'),
  parent: only((it, node) => handleAt(it, parentIdOf(node)), 'parentIndex'),
  children,
  name: {
    fields: ['name'],
    get: (_it, node) => node.name ?? '',
    set: (it, node, value) =>
      typeof value === 'string'
        ? writeFields(it, node.guid, { name: value, autoRename: false }, 'name')
        : refuse('in set_name: Expected a string'),
  },
  width: only((_it, { size }) => size?.x ?? 0, 'size'),
  height: only((_it, { size }) => size?.y ?? 0, 'size'),
  relativeTransform: {
    fields: ['transform'],
    get: (_it, { transform }) => toTransform(transform),
    set: (it, node, value) =>
      writeFields(
        it,
        node.guid,
        { transform: fromTransform(value, 'in set_relativeTransform') },
        'relativeTransform',
      ),
  },
  absoluteTransform: only((it, node) => toTransform(absoluteMatrix(it, node)), ...PLACED),
  absoluteBoundingBox: absoluteBounds,
  boundVariables: only((it, { guid }) => {
    const bound = it.ed.engine.boundVariables(guid).filter(({ target }) => !/[.[]/.test(target))
    return Object.fromEntries(
      bound.map(({ target, variable }) => [fieldName(target), { type: 'VARIABLE_ALIAS', id: variable }]),
    )
  }, 'name'),
  explicitVariableModes: only((it, { guid }) => {
    const chosen = it.ed.engine.variableModes(guid).filter(({ explicitModeId }) => explicitModeId)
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
    set: (it, node, value) =>
      writeFields(
        it,
        node.guid,
        { strokePaints: paintsFromApi(value, 'strokes', node.strokePaints) },
        'strokes',
      ),
  },
  effects: {
    fields: ['effects'],
    get: (_it, { effects = [] }) => effects.map(effectToApi),
    set: (it, node, value) => writeFields(it, node.guid, { effects: effectsFromApi(value, node) }, 'effects'),
  },
  layoutGrids: {
    fields: ['layoutGrids'],
    get: (_it, { layoutGrids = [] }) => layoutGrids.map(gridToApi),
    set: (it, node, value) => writeFields(it, node.guid, { layoutGrids: gridsFromApi(value) }, 'layoutGrids'),
  },
  fillStyleId: styleRef('fillStyleId', 'styleIdForFill', 'FILL'),
  strokeStyleId: styleRef('strokeStyleId', 'styleIdForStrokeFill', 'STROKE'),
  textStyleId: styleRef('textStyleId', 'styleIdForText', 'TEXT'),
  effectStyleId: styleRef('effectStyleId', 'styleIdForEffect', 'EFFECT'),
  gridStyleId: styleRef('gridStyleId', 'styleIdForGrid', 'GRID'),
  strokeWeight,
  strokeCap,
  complexStrokeProperties: { get: complexStrokeOf, set: setComplexStroke },
  variableWidthStrokeProperties: { get: widthProfileOf, set: setWidthProfile },
  transformModifiers: { get: modifiersOf, set: setModifiers },
  reactions: only((_it, node) => reactionsOf(node), 'prototypeInteractions'),

  cornerRadius,
  topLeftRadius: corner('topLeftRadius'),
  topRightRadius: corner('topRightRadius'),
  bottomLeftRadius: corner('bottomLeftRadius'),
  bottomRightRadius: corner('bottomRightRadius'),

  horizontalPadding: paddingPair('horizontalPadding', 'paddingLeft', 'paddingRight'),
  verticalPadding: paddingPair('verticalPadding', 'paddingTop', 'paddingBottom'),
  gridRowCount: gridCount('rows', 'gridRowCount'),
  gridColumnCount: gridCount('columns', 'gridColumnCount'),
  gridRowSizes: gridSizes('rows', 'gridRowSizes'),
  gridColumnSizes: gridSizes('columns', 'gridColumnSizes'),
  gridRowAnchorIndex: anchor('rows', 'gridRowAnchorIndex'),
  gridColumnAnchorIndex: anchor('columns', 'gridColumnAnchorIndex'),
  gridAutoTracks: {
    fields: ['gridAutoTracks'],
    get: (_it, node) => (isAutoRows(node) ? 'ROWS' : 'NONE'),
    set(it, node, value) {
      if (node.stackMode !== 'GRID')
        refuse("in set_gridAutoTracks: gridAutoTracks requires layoutMode === 'GRID'")
      if (value !== 'NONE' && value !== 'ROWS')
        return refuse(`in set_gridAutoTracks: invalid enum value '${String(value)}'`)
      writeFields(it, node.guid, { gridAutoTracks: value }, 'gridAutoTracks')
    },
  },
  detachedInfo: only(detachedInfo, 'detachedSymbolId', 'isStateGroup'),

  characters: {
    fields: ['textData'],
    get: (_it, { textData }) => textData?.characters ?? '',
    set: (it, node, value) =>
      writeFields(
        it,
        node.guid,
        { textData: setCharacters(node.textData ?? {}, String(value ?? '')) },
        'characters',
      ),
  },
  ...Object.fromEntries(
    Object.keys(RANGE_FIELDS)
      .filter((name) => name !== 'fills')
      .map((name) => [name, fontField(name)]),
  ),
  textWrapStyle: {
    fields: ['textWrapStyle'],
    get: (_it, { textWrapStyle = 'AUTO' }) => textWrapStyle,
    set(it, node, value) {
      const textWrapStyle = checked('textWrapStyle', () => needEnum(value, WRAPS))
      writeFields(it, node.guid, { textWrapStyle }, 'textWrapStyle')
    },
  },

  key: only((it, { guid }) => {
    const known = it.ed.engine.readNode(guid, { fields: ['key'] })?.key
    return known || it.ed.engine.ensureAssetKeys([guid])[0]?.key || ''
  }, 'key'),
  remote: only((_it, { sourceLibraryKey }) => Boolean(sourceLibraryKey), 'sourceLibraryKey'),
  description: {
    fields: ['description'],
    get: (_it, { description = '' }) => description,
    set: (it, node, value) => writeFields(it, node.guid, { description: String(value ?? '') }, 'description'),
  },
  componentPropertyDefinitions: only((it, node) => componentProperties(it, node, 'defaultValue'), 'name'),
  componentProperties: only((it, node) => componentProperties(it, node, 'value'), 'name'),

  manualKeyframeTracks: { fields: [], get: keyframesOf, set: setKeyframes },
  animationStyles: only(stylesOn, 'name'),
  timelines: only(timelinesOf, 'name'),

  selection,
  backgrounds,
  measurements: only((_it, node) => measurementsOf(node), 'annotationMeasurements'),
}

const DEV_PROPERTIES: readonly string[] = ['devStatus', 'annotations']

const known = new Map<string, Accessor | null>()
function accessorOf(name: string): Accessor | null {
  let accessor = known.get(name)
  if (accessor === undefined)
    known.set(name, (accessor = Object.hasOwn(PROPS, name) ? PROPS[name] : named(name)))
  return accessor
}

export function getProp(it: PluginContext, id: string, name: string): unknown {
  if (name === 'removed') return id !== DOCUMENT && readNode(it, id, []) === null
  const accessor = accessorOf(name)
  const node = mustNode(it, id, accessor?.fields)
  return accessor?.get(it, node)
}

let lastAsked: { names: string; accessors: [string, Accessor][]; fields?: Field[] } | null = null
function together(names: string) {
  if (lastAsked?.names === names) return lastAsked
  const accessors = names.split(',').flatMap((name): [string, Accessor][] => {
    const accessor = accessorOf(name)
    return accessor ? [[name, accessor]] : []
  })
  const fields = accessors.every(([, accessor]) => accessor.fields)
    ? [...new Set(accessors.flatMap(([, accessor]) => accessor.fields!))]
    : undefined
  lastAsked = { names, accessors, fields }
  return lastAsked
}

/** Several at once. Those that fail are left out: they do so again when somebody asks for them alone. */
export function getProps(it: PluginContext, id: string, names: string): Record<string, unknown> {
  const { accessors, fields } = together(names)
  const node = readNode(it, id, fields)
  const values: Record<string, unknown> = {}
  if (!node) return values
  for (const [name, accessor] of accessors) {
    try {
      values[name] = accessor.get(it, node) ?? null
    } catch {
      // told to whoever asks for it
    }
  }
  return values
}

export function setProp(it: PluginContext, id: string, name: string, value: unknown): void {
  if (it.editorType === 'dev' && !DEV_PROPERTIES.includes(name))
    refuse(`Cannot write to node ${id} in Dev Mode`)
  const node = mustNode(it, id)
  const accessor = accessorOf(name)
  if (!accessor) return refuse(`object is not extensible: cannot set '${name}'`)
  if (!accessor.set)
    return refuse(`Cannot assign to read only property '${name}' of object '${apiType(node)}'`)
  accessor.set(it, node, value)
}
