/*
 * Translates between the values plugins see on a node and the fields stored in its record. Reading
 * derives the API value from a record that was read beforehand; writing checks the value, refuses
 * with a message that names the property, and passes the result to `writeFields`, an engine
 * command or a helper for texts or grids. Some accessors are constants for one property, others
 * come from factories that take the property's name. Where one API value stands for several stored
 * ones, such as corners, sides or line ends, disagreement reads as `MIXED`. Nothing is cached
 * here: state lives in the records and in the engine behind the context.
 */
import { type NodeRecord, OK, type WrittenFields } from '../../../../../engine/index.ts'
import { encodeNotes, formatAnnotations, type Note } from '../../../../shared/dev/notes.ts'
import { planStatusWrites } from '../../../../shared/dev/review/mark.ts'
import { readDevStatus } from '../../../../shared/dev/statuses.ts'
import {
  BORDER_FIELDS,
  CORNER_FIELDS,
  cornerRadiusOrZero,
  effectiveSideWeight,
  valueOrDefault,
} from '../../../../shared/document/default-values.ts'
import { isText } from '../../../../shared/document/layer-kinds.ts'
import { deepEqual } from '../../../../shared/document/schema-values.ts'
import { tracksOf } from '../../../../shared/geometry/grid-tracks.ts'
import {
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  transformedBounds,
} from '../../../../shared/geometry/matrix.ts'
import {
  PROPERTIES,
  propertiesToFields,
  requireNumber,
  requireOneOf,
} from '../../../../shared/properties/index.ts'
import { MIXED } from '../../../machine/codec.ts'
import { isObject, type PluginContext, refuse, validatePropertyValue } from './context.ts'
import { gridTrackIndexOf, placeInGrid, setGridTrackCount, setGridTrackSizes } from './grids.ts'
import {
  ancestors,
  DOCUMENT_ID,
  findHandle,
  isPage,
  parentOf,
  readNode,
  requireNode,
  TYPE_FIELDS,
  throwIfRefused,
  toNodeHandle,
  writeFields,
} from './nodes.ts'
import { getWholeTextProperty, RANGE_FIELDS, setWholeTextProperty } from './text.ts'
import { paintFromApi, paintsFromApi, paintsToApi, rgb } from './values/paints.ts'

export type Field = keyof NodeRecord
/**
 * Reads and writes one property of a node for plugins. Needed for every property that isn't simply a field of the
 * node's record.
 */
export interface Accessor {
  /** Fields of the record that `get` needs. Without this list, all fields are read. */
  fields?: readonly Field[]
  /**
   * A field that `get` uses but `fields` omits can look unset here, and would then silently read
   * as its default.
   */
  get(it: PluginContext, node: NodeRecord): unknown
  /**
   * Optional: `readOnlyAccessor` never supplies it, and `textPropertyAccessor` does so just for
   * properties whose ranges can be written.
   */
  set?(it: PluginContext, node: NodeRecord, value: unknown): void
}

const needNumber = (name: string, value: unknown, ...range: [min?: number, max?: number]) =>
  validatePropertyValue(name, () => requireNumber(value, ...range))

// ---------------------------------------------------------------- properties with their own definition

export function createPropertyAccessor(name: string): Accessor | null {
  // Looks at own keys only, so that an inherited name such as `toString` gives null instead of a
  // bogus definition.
  if (!Object.hasOwn(PROPERTIES, name)) return null
  const property = PROPERTIES[name]
  // Set for properties whose value depends on the parent. It lists the parent's fields to read,
  // and `parentIndex` joins the node's own fields because the parent is found through it.
  const { around } = property
  return {
    fields: [...property.fields, ...(around ? (['parentIndex'] as const) : [])],
    get: (it, node) => property.read(node, around ? parentOf(it, node, around) : null),
    set(it, node, value) {
      // An undefined value is converted as null. The parent is read here without a field list,
      // whether or not the property has `around`. One rejection stops the write, so no part of the
      // value is stored.
      const { fields, rejected } = propertiesToFields({ [name]: value ?? null }, node, parentOf(it, node))
      if (rejected.length > 0) refuse(`in set_${name}: ${rejected.map(({ reason }) => reason).join('; ')}`)
      writeFields(it, node.guid, fields as WrittenFields, name)
    },
  }
}

/**
 * Presents two paddings as one property. Paddings of 5 and 5 read as 5, while 1 and 2 read as
 * `MIXED`; a padding without a value counts as 0.
 */
export const paddingPairAccessor = (name: string, first: string, second: string): Accessor => ({
  fields: [...PROPERTIES[first].fields, ...PROPERTIES[second].fields],
  get(_it, node) {
    const [a, b] = [first, second].map((each) => PROPERTIES[each].read(node, null) ?? 0)
    return a === b ? a : MIXED
  },
  set(context, node, value) {
    // Both sides go through one conversion and one write, so a rejected value can't change just
    // one of them.
    const { fields, rejected } = propertiesToFields({ [first]: value, [second]: value }, node, null)
    if (rejected.length > 0) refuse(`in set_${name}: ${rejected.map(({ reason }) => reason).join('; ')}`)
    writeFields(context, node.guid, fields as WrittenFields, name)
  },
})

// ---------------------------------------------------------------- corners

const CORNERS = {
  topLeftRadius: 'rectangleTopLeftCornerRadius',
  topRightRadius: 'rectangleTopRightCornerRadius',
  bottomRightRadius: 'rectangleBottomRightCornerRadius',
  bottomLeftRadius: 'rectangleBottomLeftCornerRadius',
} as const
/**
 * The accessor for a single corner needs the shared radius and the independence flag too, because
 * it has to know what the other corners look like before it separates them.
 */
const ALL_CORNER_FIELDS = ['cornerRadius', 'rectangleCornerRadiiIndependent', ...CORNER_FIELDS] as const
const allCorners = (radius: number) => Object.fromEntries(CORNER_FIELDS.map((field) => [field, radius]))

export const cornerRadius: Accessor = {
  fields: ALL_CORNER_FIELDS,
  get(_it, node) {
    const radii = CORNER_FIELDS.map((field) => cornerRadiusOrZero(node, field))
    return radii.every((radius) => radius === radii[0]) ? radii[0] : MIXED
  },
  // Writes the radius to each corner field as well as to the shared one, so that no earlier radius
  // of a single corner stays behind once the flag is cleared.
  set(context, node, value) {
    const radius = needNumber('cornerRadius', value, 0)
    const fields = { cornerRadius: radius, ...allCorners(radius), rectangleCornerRadiiIndependent: false }
    writeFields(context, node.guid, fields, 'cornerRadius')
  },
}

export const cornerRadiusAccessor = (name: keyof typeof CORNERS): Accessor => ({
  fields: ALL_CORNER_FIELDS,
  get: (_it, node) => cornerRadiusOrZero(node, CORNERS[name]),
  set(context, node, value) {
    const radius = needNumber(name, value, 0)
    // Don't write an unchanged radius. This would separate the corners, and would detach a variable that is bound to
    // all of them.
    if (radius === cornerRadiusOrZero(node, CORNERS[name])) return
    // While the corners are linked, the shared radius is copied to them before the flag separates
    // them. Without this they would fall back to whatever their own fields hold. With a shared
    // radius of 6, setting the top left corner to 2 stores 2, 6, 6, 6.
    const others = node.rectangleCornerRadiiIndependent
      ? {}
      : allCorners(valueOrDefault(node, 'cornerRadius'))
    // `others` can contain this corner too, so the new radius has to be spread after it to win.
    const fields = { ...others, [CORNERS[name]]: radius, rectangleCornerRadiiIndependent: true }
    writeFields(context, node.guid, fields, name)
  },
})

// ---------------------------------------------------------------- styles

export const styleIdAccessor = (name: string, field: Field, target: string): Accessor => ({
  fields: [field],
  get: (_it, node) => (node[field] as { guid?: string } | undefined)?.guid ?? '',
  set(context, node, value) {
    if (typeof value !== 'string') return refuse(`in set_${name}: Expected a string`)
    // The engine commands below don't pass through `writeFields`, so the write is announced here
    // by hand, as in `strokeCap`. This happens before the early return, so it also applies to a
    // call that changes nothing.
    context.write()
    const refs = [node.guid]
    const { engine } = context.ed
    // `APPLY_STYLE` gets a target for fills and strokes alone, whereas `DETACH_STYLE` is given one
    // for each kind of style.
    const side = target === 'FILL' || target === 'STROKE' ? { target } : {}
    const had = (node[field] as { guid?: string } | undefined)?.guid
    // An empty value means detaching, which needs no command if no style is attached.
    if (!value && !had) return
    const status = value
      ? engine.command('APPLY_STYLE', { refs, style: value, ...side })
      : engine.command('DETACH_STYLE', { refs, target })
    if (status !== OK) refuse(`in set_${name}: no style ${value}`)
  },
})

// ---------------------------------------------------------------- positions on the page

export function transformOnPage(context: PluginContext, node: NodeRecord): Matrix {
  // Climbs from the node to its page and gathers the transforms on the way. A node at (10, 5) in a
  // frame at (100, 0) ends up at (110, 5). The climb stops before the page, whose own transform is
  // left out, or where a node has no parent.
  let matrix = node.transform ?? IDENTITY_MATRIX
  for (let at = parentOf(context, node, ['transform', 'parentIndex']); at && !isPage(at); ) {
    // The parent's matrix has to be the left operand. The order makes no difference to plain
    // moves, but it does as soon as a parent is rotated or scaled.
    matrix = multiply(at.transform ?? IDENTITY_MATRIX, matrix)
    at = parentOf(context, at, ['transform', 'parentIndex'])
  }
  return matrix
}
export const POSITION_FIELDS = ['transform', 'parentIndex'] as const

export const absoluteBounds: Accessor = {
  fields: [...POSITION_FIELDS, 'size'],
  get(context, node) {
    if (isPage(node) || node.type === 'DOCUMENT') return null
    // A node without a size is treated as 0 by 0, so its bounds shrink to the point where its
    // origin lies on the page.
    const { x = 0, y = 0 } = node.size ?? {}
    return transformedBounds(transformOnPage(context, node), 0, 0, x, y)
  },
}

// ---------------------------------------------------------------- components

const PROPERTY_TYPES: Readonly<Record<string, string>> = { BOOL: 'BOOLEAN' }

/**
 * `valueKey` chooses which value is returned and is also the name of the key it is returned under.
 * A node for which the engine has no component info gives an empty object.
 */
export function componentPropertiesToApi(
  context: PluginContext,
  { guid }: NodeRecord,
  valueKey: 'value' | 'defaultValue',
) {
  const { properties = [] } = context.ed.engine.componentInfo(guid) ?? {}
  return Object.fromEntries(
    properties.map((each) => {
      // Types without an entry in `PROPERTY_TYPES` keep their name.
      const type = PROPERTY_TYPES[each.type] ?? each.type
      const isVariant = each.type === 'VARIANT'
      // The default of a variant property is its first option: with the options Small and Large it
      // is Small, even if `each.value` is Large.
      const value = valueKey === 'defaultValue' && isVariant ? each.variantOptions?.[0] : each.value
      return [
        each.apiName,
        { type, [valueKey]: value, ...(isVariant && { variantOptions: each.variantOptions }) },
      ]
    }),
  )
}

/**
 * Limits the climb in `getDetachedComponentInfo`, which therefore ends even if the parents form a
 * loop. The main component itself counts as the first level.
 */
const MAX_LEVELS = 64

/**
 * Returns which main component a detached instance was created from. Returns null for nodes that aren't detached
 * instances.
 */
export function getDetachedComponentInfo(context: PluginContext, node: NodeRecord): unknown {
  const from = node.detachedSymbolId
  // Instances, symbols and state groups give null even if they carry a `detachedSymbolId`.
  if (node.type === 'INSTANCE' || node.type === 'SYMBOL' || node.isStateGroup || !from) return null
  // A key in the reference itself answers the question, so the main component needn't be looked
  // up.
  if (from.assetRef?.key) return { type: 'library', componentKey: from.assetRef.key }
  const main = from.guid ? readNode(context, from.guid, ['key', 'sourceLibraryKey', 'parentIndex']) : null
  const local = { type: 'local', componentId: from.guid ?? null }
  let key: string | undefined
  // Two things are sought on the way up: the nearest key, and a node that has a
  // `sourceLibraryKey`. They may sit on different levels. If the main component has the key and
  // its grandparent the library mark, the result is a library component with the main component's
  // key.
  for (let at = main, level = 0; at && level < MAX_LEVELS; level++) {
    // An empty key counts as missing, so that an ancestor can still supply one.
    key ??= at.key || undefined
    // Without a key there is nothing to put into `componentKey`, so the component is reported as
    // local.
    if (at.sourceLibraryKey) return key ? { type: 'library', componentKey: key } : local
    at = parentOf(context, at, ['key', 'sourceLibraryKey', 'parentIndex'])
  }
  return local
}

// ---------------------------------------------------------------- other properties

export const TEXT_WRAP_STYLES = ['AUTO', 'BALANCE', 'PRETTY'] as const

/**
 * `name` has to be a key of `RANGE_FIELDS`, otherwise building the accessor throws. There is no
 * `fields` list, so the whole record is read.
 */
export const textPropertyAccessor = (name: string): Accessor => ({
  get: (it, node) => getWholeTextProperty(it, node, name),
  ...(RANGE_FIELDS[name].write && { set: (it, node, value) => setWholeTextProperty(it, node, name, value) }),
})

/** The fills of a node. In a text, they can differ between characters. */
export const fills: Accessor = {
  get: (context, node) =>
    isText(node.type) ? getWholeTextProperty(context, node, 'fills') : paintsToApi(node.fillPaints),
  set(context, node, value) {
    if (isText(node.type)) setWholeTextProperty(context, node, 'fills', value)
    else
      writeFields(context, node.guid, { fillPaints: paintsFromApi(value, 'fills', node.fillPaints) }, 'fills')
  },
}

export const strokeWeight: Accessor = {
  fields: ['strokeWeight', 'borderStrokeWeightsIndependent', ...BORDER_FIELDS],
  // Compares the weights that take effect on the sides rather than the stored fields. Weights of
  // 1, 1, 1, 1 read as 1, and 1, 1, 2, 1 as `MIXED`.
  get(_it, node) {
    const [first, ...others] = BORDER_FIELDS.map((side) => effectiveSideWeight(node, side))
    return others.every((weight) => weight === first) ? first : MIXED
  },
  // Clears the flag but doesn't touch the stored weights of the sides, unlike `cornerRadius`,
  // which overwrites the corners too.
  set: (context, node, value) =>
    writeFields(
      context,
      node.guid,
      { strokeWeight: needNumber('strokeWeight', value, 0), borderStrokeWeightsIndependent: false },
      'strokeWeight',
    ),
}

/** Shapes that plugins can choose for the ends of a stroke. */
const CAPS = ['NONE', 'ROUND', 'SQUARE', 'ARROW', 'TRIANGLE', 'CIRCLE', 'DIAMOND', 'BAR'] as const
/** The shape of a stroke's ends. `MIXED` if the two ends of a line have different shapes. */
export const strokeCap: Accessor = {
  fields: ['strokeCap'],
  get(context, node) {
    // The engine returns nothing for a node without separate ends; the `strokeCap` in its record
    // then counts for the whole stroke.
    const ends = context.ed.engine.endCaps(node.guid)
    if (!ends) return node.strokeCap ?? 'NONE'
    return ends.start === ends.end ? ends.start : MIXED
  },
  set(context, node, value) {
    const cap = validatePropertyValue('strokeCap', () => requireOneOf(value, CAPS))
    // Follows the same distinction as `get`: a node with separate ends gets both in one command,
    // any other node just the field.
    if (!context.ed.engine.endCaps(node.guid))
      return writeFields(context, node.guid, { strokeCap: cap }, 'strokeCap')
    context.write()
    throwIfRefused(
      context.ed.engine.command('SET_END_CAPS', { refs: [node.guid], start: cap, end: cap }),
      'strokeCap',
    )
  },
}

export const children: Accessor = {
  get(context, node) {
    const { engine } = context.ed
    const ids = readNode(context, node.guid, [], true)?.childIds ?? []
    // The children of the document are its pages, which come from the engine's own list instead of
    // `childIds`.
    const listed = node.guid === DOCUMENT_ID ? engine.pages().map(({ guid }) => guid) : ids
    return engine.readNodes(listed, { fields: [...TYPE_FIELDS], rough: true }).map(toNodeHandle)
  },
  fields: [],
}

export const selection: Accessor = {
  fields: [],
  get(context, { guid }) {
    const { pageId, refs } = context.ed.engine.getSelection()
    // The engine holds one selection, which belongs to one page, so other pages read as an empty
    // list. Ids for which no handle is found are left out.
    return pageId === guid ? refs.map((id) => findHandle(context, id)).filter((node) => node !== null) : []
  },
  set(context, page, value) {
    if (!Array.isArray(value)) return refuse('in set_selection: Expected an array of nodes')
    // Nodes arrive here as their ids. Entries that aren't strings are skipped without an error.
    const ids = value.filter((id): id is string => typeof id === 'string')
    for (const id of ids) {
      const node = requireNode(context, id, ['parentIndex'])
      // Reversing the node and its ancestors puts the outermost one first, which has to be this
      // page. All ids are checked before the selection is set, so an error leaves the old
      // selection in place.
      const [top] = [node, ...ancestors(context, node)].reverse()
      if (top?.guid !== page.guid) refuse(`in set_selection: Node ${id} is not on page ${page.name ?? ''}`)
    }
    if (context.ed.engine.getSelection().pageId === page.guid) context.ed.engine.setSelection(ids)
  },
}

/** The background colour of a page, which plugins see as a list with one solid paint. */
export const backgrounds: Accessor = {
  // A page without a stored colour reads as light grey: 0.961 is about 245 of 255.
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
  set(context, node, value) {
    // Anything but an array leaves `paint` undefined, so it is refused below just like an empty
    // list or one with two paints.
    const [paint, ...more] = Array.isArray(value) ? (value as unknown[]) : []
    if (!isObject(paint) || paint.type !== 'SOLID' || more.length > 0)
      return refuse('in set_backgrounds: Page backgrounds must be a single solid paint')
    const { color, opacity, visible } = paintFromApi(paint, 'backgrounds[0]')
    // Keep the stored colour unless the plugin changes it, because the stored colour has an alpha that plugins don't
    // see.
    const { backgroundColor: old } = node
    // `rgb` leaves the alpha out of the comparison. If white with an alpha of 0.5 is stored and
    // the plugin sends white with a new opacity, the colours match and the stored one is kept with
    // its 0.5.
    const isLeft = old && color && deepEqual(rgb(old), rgb(color))
    const backgroundColor = isLeft ? old : color
    const fields = { backgroundColor, backgroundOpacity: opacity, backgroundEnabled: visible }
    writeFields(context, node.guid, fields, 'backgrounds')
  },
}

/**
 * Read in both directions: `get` looks up a name by its key and `set` a key by its name, so the
 * names have to stay distinct.
 */
const STATUS_NAMES: Readonly<Record<string, string>> = { BUILD: 'READY_FOR_DEV', COMPLETED: 'COMPLETED' }

export const devStatus: Accessor = {
  fields: ['sectionStatusInfo'],
  get(_it, { sectionStatusInfo: info }) {
    // A missing status, or one without an entry in `STATUS_NAMES`, reads as null.
    const type = STATUS_NAMES[readDevStatus(info?.status) ?? '']
    return type ? { type, ...(info?.description && { description: info.description }) } : null
  },
  set(context, node, value) {
    const asked = isObject(value) ? value.type : null
    const status = Object.keys(STATUS_NAMES).find((each) => STATUS_NAMES[each] === asked)
    // Null and undefined are let through and clear the status. An object with an unknown `type` is
    // refused.
    if (value != null && !status)
      refuse("in set_devStatus: Expected {type: 'READY_FOR_DEV' | 'COMPLETED', description?} or null")
    const description =
      isObject(value) && typeof value.description === 'string' ? value.description : undefined
    const target = { ...node, id: node.guid, name: node.name ?? '' }
    const { writes } = planStatusWrites(
      [target],
      (status ?? null) as 'BUILD' | 'COMPLETED' | null,
      { description },
      Date.now(),
    )
    // The plan decides which nodes change, so each write uses its own id rather than that of
    // `node`.
    for (const { id, fields } of writes) writeFields(context, id, fields, 'devStatus')
  },
}

export const annotations: Accessor = {
  // The plain label is taken from `formatAnnotations` by index, so its result has to match the
  // stored annotations in number and order.
  get: (_it, node) =>
    (node.annotations ?? []).map(({ labelV2, properties = [], categoryId }, i) => ({
      label: formatAnnotations(node)[i].text,
      ...(labelV2 && { labelMarkdown: labelV2 }),
      properties: properties.map(({ type }) => ({ type })),
      ...(categoryId && { categoryId }),
    })),
  set(context, node, value) {
    if (!Array.isArray(value)) return refuse('in set_annotations: Expected an array of annotations')
    // Builds the complete new list first. One invalid entry refuses the call before the old
    // annotations are replaced.
    const notes = value.map((given: unknown, i): Note => {
      if (!isObject(given))
        return refuse(`in set_annotations: annotations[${i}]: expected an Annotation object`)
      const { label, labelMarkdown, properties, categoryId } = given
      // Properties without a string as their type are dropped rather than refused: `[{ type:
      // 'WIDTH' }, 5]` keeps just `WIDTH`.
      const types = (Array.isArray(properties) ? properties : []).map((each) =>
        isObject(each) ? each.type : null,
      )
      return {
        markdown: String(labelMarkdown ?? label ?? ''),
        properties: types.filter((type) => typeof type === 'string') as Note['properties'],
        categoryId: typeof categoryId === 'string' ? categoryId : null,
      }
    })
    writeFields(context, node.guid, { annotations: encodeNotes(notes) }, 'annotations')
  },
}

/**
 * Without field names the list is left out instead of being empty. An empty list would ask for no
 * fields, while a missing one reads them all.
 */
export const readOnlyAccessor = (get: Accessor['get'], ...fields: Field[]): Accessor => ({
  get,
  ...(fields.length > 0 && { fields }),
})
export const gridCountAccessor = (axis: 'rows' | 'columns', name: string): Accessor => ({
  get: (_it, node) => (node.stackMode === 'GRID' ? tracksOf(node, axis).length : 0),
  set: (context, node, value) => setGridTrackCount(context, node, axis, name, value),
})
export const gridTrackSizesAccessor = (axis: 'rows' | 'columns', name: string): Accessor => ({
  // The size of a `HUG` track follows from its content, so it is returned without a value.
  get: (_it, node) =>
    tracksOf(node, axis).map(({ sizing: { type, value } }) => (type === 'HUG' ? { type } : { type, value })),
  set: (context, node, value) => setGridTrackSizes(context, node, axis, name, value),
})
export const gridAnchorAccessor = (axis: 'rows' | 'columns', name: string): Accessor => ({
  // The index is worked out against the tracks of the parent, so the parent is read as well.
  get: (it, node) => gridTrackIndexOf(node, parentOf(it, node), axis),
  set: (it, node, value) => placeInGrid(it, node, { [axis]: value }, `set_${name}`),
})
