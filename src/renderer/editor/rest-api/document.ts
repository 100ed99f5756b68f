/*
 * Converts the engine's layer records to the JSON of the REST API, for a whole file or for single
 * layers. A `RestDocument` belongs to one response: its recursive walk builds the layers' objects
 * and, on the way, collects the components, component sets and styles that they mention. Layers
 * that need outlines are queued during the walk, and `addOutlines` later writes into those same
 * objects. So the order is to convert, then add the outlines, then read `referencedAssets`, as
 * both functions at the end do.
 */
import type { NodeRecord, ReadCalls } from '../../../../engine/index.ts'
import {
  CORNER_FIELDS,
  effectiveCornerRadius,
  effectiveSideWeight,
  valueOrDefault,
} from '../../../shared/document/default-values.ts'
import { isAutoLayoutMode, isComponentSet, isGroup, isText } from '../../../shared/document/layer-kinds.ts'
import { type ExportingEngine, exportWhenReady } from '../../../shared/export/render-export.ts'
import { IDENTITY_MATRIX, type Matrix, multiply } from '../../../shared/geometry/matrix.ts'
import { idText } from '../../../shared/variables/values.ts'
import { toRestBindings, type VariableBinding } from './bindings.ts'
import { restIdOf } from './ids.ts'
import {
  ellipsePath,
  isFullEllipse,
  type OutlinePath,
  parseFilledPaths,
  roundedBoundingBox,
  roundedRectPath,
} from './shapes.ts'
import { roundToThousandths, toRestTextStyle } from './type-style.ts'
import { toRestEffect, toRestLayoutGrid, toRestMatrix, toRestPaint } from './values.ts'

export type RestEngine = ReadCalls & ExportingEngine

/**
 * `depth` counts levels below the starting point: for a document, 1 gives the pages without their
 * layers. `geometry` has an effect only if it is `paths`. `plugin_data` lists plugin ids, or
 * `shared` for all shared data.
 */
export interface ReadParams {
  ids?: string[]
  depth?: number
  geometry?: string
  plugin_data?: string[]
}
export interface Context {
  name: string
  lastModified: number
  version: string
}
type JsonObject = Record<string, unknown>

const SAME_TYPES = new Set([
  'SECTION',
  'INSTANCE',
  'TEXT',
  'VECTOR',
  'STAR',
  'LINE',
  'ELLIPSE',
  'REGULAR_POLYGON',
  'BOOLEAN_OPERATION',
  'SLICE',
  'DOCUMENT',
  'CANVAS',
  'TEXT_PATH',
])
const RENAMED_TYPES = new Map<string, string>([
  ['RECTANGLE', 'RECTANGLE'],
  ['ROUNDED_RECTANGLE', 'RECTANGLE'],
  ['BRUSH', 'VECTOR'],
  ['TRANSFORM', 'TRANSFORM_GROUP'],
])

/** Returns the type of a layer in the REST API, or null if the API doesn't have this type. */
function restTypeOf(node: NodeRecord): string | null {
  // This test comes before the one for `FRAME`, so that a set stored as a frame isn't reported as
  // an ordinary frame.
  if (isComponentSet(node)) return 'COMPONENT_SET'
  if (node.type === 'SYMBOL') return 'COMPONENT'
  if (node.type === 'FRAME') return isGroup(node) ? 'GROUP' : 'FRAME'
  return SAME_TYPES.has(node.type) ? node.type : (RENAMED_TYPES.get(node.type) ?? null)
}

/**
 * Fields that aren't listed keep the engine's name. Only names are translated here, not values:
 * `clipsContent` has the opposite sense of `frameMaskDisabled`.
 */
const API_NAME_BY_OVERRIDE = new Map<string, string>([
  ['fillPaints', 'fills'],
  ['strokePaints', 'strokes'],
  ['textData', 'characters'],
  ['styleIdForFill', 'fillStyleId'],
  ['styleIdForStrokeFill', 'strokeStyleId'],
  ['styleIdForText', 'textStyleId'],
  ['styleIdForEffect', 'effectStyleId'],
  ['styleIdForGrid', 'gridStyleId'],
  ['overriddenSymbolID', 'componentId'],
  ['componentPropAssignments', 'componentProperties'],
  ['stackSpacing', 'itemSpacing'],
  ['stackHorizontalPadding', 'paddingLeft'],
  ['stackVerticalPadding', 'paddingTop'],
  ['stackPaddingRight', 'paddingRight'],
  ['stackPaddingBottom', 'paddingBottom'],
  ['frameMaskDisabled', 'clipsContent'],
])
/** Returns the REST API's name for an overridden field of an instance. */
const restOverrideName = (field: string): string => API_NAME_BY_OVERRIDE.get(field) ?? field

/**
 * Pairs the layer's field that refers to a style with the key for it in the `styles` object of the
 * response.
 */
const STYLES = [
  ['styleIdForFill', 'fill'],
  ['styleIdForStrokeFill', 'stroke'],
  ['styleIdForText', 'text'],
  ['styleIdForEffect', 'effect'],
  ['styleIdForGrid', 'grid'],
] as const
/**
 * The types whose outline is computed as a rounded rectangle. `RECTANGLE` must stay first, because
 * `BOXES.slice(1)` serves as the list of types that can contain layers.
 */
const BOXES = ['RECTANGLE', 'FRAME', 'COMPONENT', 'INSTANCE', 'COMPONENT_SET']
/**
 * Shared plugin data is stored under this prefix and a namespace, so `shared:abc` ends up as `abc`
 * in the response.
 */
const SHARED = 'shared:'

/** Creates an object whose keys come from users. Even `__proto__` is an ordinary key in it. */
const objectFromEntries = (entries: Iterable<[string, unknown]>): JsonObject => Object.fromEntries(entries)

/**
 * Export options for layers whose outline has to be rendered. Text is exported as outlines, so
 * that its shapes can be read from paths too, and scale 1 keeps the layer's own units.
 */
const OUTLINE = {
  imageType: 'SVG',
  constraint: { type: 'CONTENT_SCALE', value: 1 },
  contentsOnly: true,
  svgOutlineText: true,
  svgIDMode: 'IF_NEEDED',
  useAbsoluteBounds: true,
} as const

/** Converts a document, or parts of it, to the JSON structure of the REST API. */
export class RestDocument {
  /**
   * This map and the next two fill up during conversion, keyed by id. They hold what the converted
   * layers mention, not everything in the file.
   */
  readonly components = new Map<string, JsonObject>()
  readonly componentSets = new Map<string, JsonObject>()
  readonly styles = new Map<string, JsonObject>()
  /**
   * `out` is the very object that sits in the response tree, so outlines can be added to it after
   * the walk.
   */
  readonly #shapes: { out: JsonObject; node: NodeRecord }[] = []
  readonly #aliases = new Map<string, { type: 'VARIABLE_ALIAS'; id: string }>()
  /**
   * All styles by id, whether used or not. Null until a layer first refers to a style.
   */
  #known: Map<string, JsonObject> | null = null

  constructor(
    private readonly engine: RestEngine,
    private readonly params: ReadParams,
  ) {}

  /**
   * Builds new objects at each access from what has been collected so far, so read it after the
   * conversion.
   */
  get referencedAssets() {
    return {
      components: objectFromEntries(this.components),
      componentSets: objectFromEntries(this.componentSets),
      schemaVersion: 0,
      styles: objectFromEntries(this.styles),
    }
  }

  convertDocument(): JsonObject {
    const { depth, ids = [] } = this.params
    const out: JsonObject = { id: '0:0', name: 'Document', type: 'DOCUMENT', scrollBehavior: 'SCROLLS' }
    // The root record is read from the engine only if its plugin data was requested, since the
    // other fields of `out` are constant.
    if (this.params.plugin_data?.length)
      this.addPluginData(this.engine.readNode('0:0', { fields: ['pluginData'] }), out)
    // With depth 0 the root is returned without a `children` key.
    if (depth !== undefined && depth < 1) return out
    const wanted = ids.length > 0 ? new Set(ids) : undefined
    const children: JsonObject[] = []
    for (const { guid: id } of this.engine.pages()) {
      // At depth 1 the page record is enough. With requested ids the whole subtree is needed
      // anyway, to find out whether they are on this page.
      const nodes = this.#read(id, depth === 1 && !wanted)
      const page = nodes.get(id)
      const keep = wanted && withAncestorIds(nodes, wanted)
      // A page that contains none of the requested layers is left out entirely.
      if (!page || (keep && !keep.has(id))) continue
      // The page itself uses up one level. With depth 2 a page gets 1, so its direct layers are
      // converted with 0 and get no children.
      const left = depth === undefined ? Number.POSITIVE_INFINITY : depth - 1
      const made = this.convertLayer(page, nodes, IDENTITY_MATRIX, null, left, keep, wanted)
      if (made) children.push(made)
    }
    return { ...out, children }
  }

  /**
   * Converts one layer as the root of the result, with `depth` counted from this layer. Its
   * ancestors aren't part of the result, but they are still read for its absolute position and its
   * layout. Returns null if the layer doesn't exist or its type isn't supported.
   */
  convertSubtree(id: string): JsonObject | null {
    if (id === '0:0') return this.convertDocument()
    const nodes = this.#read(id, false)
    const node = nodes.get(id)
    if (!node) return null
    let world = IDENTITY_MATRIX
    let parent: NodeRecord | null = null
    // The nearest ancestor is passed on as `parent` with just these fields. Code that starts to
    // use another field of `parent` must add it here, or it will be missing for single layers.
    const fields = ['transform', 'parentIndex', 'type', 'stackMode', 'isStateGroup', 'resizeToFit']
    // Climbs until the page. Each ancestor is multiplied on the left, so the outermost transform
    // is applied last: with a parent moved by 10 and a grandparent by 100, `world` ends as a move
    // by 110. The layer's own transform isn't included, because `convertLayer` adds it.
    for (let up = node.parentIndex?.guid; up; ) {
      const above = this.engine.readNode(up, { fields })
      if (!above || above.type === 'CANVAS' || above.type === 'DOCUMENT') break
      parent ??= above
      world = multiply(above.transform ?? IDENTITY_MATRIX, world)
      up = above.parentIndex?.guid
    }
    return this.convertLayer(node, nodes, world, parent, this.params.depth ?? Number.POSITIVE_INFINITY)
  }

  /**
   * Reads a layer with its subtree, or without it if `alone` is true, and indexes the records by
   * id so that `childIds` can be resolved.
   */
  #read(id: string, alone: boolean): Map<string, NodeRecord> {
    const nodes = this.engine.readNodes([id], { subtree: !alone, childIds: true })
    return new Map(nodes.map((node) => [node.guid, node]))
  }

  /**
   * Groups the requested entries by plugin. Data of a plugin `123` needs `123` in the request and
   * goes to `pluginData`; data under `shared:abc` needs `shared` and goes to
   * `sharedPluginData.abc`. A key is added to `out` only if something was found.
   */
  addPluginData(node: NodeRecord | null, out: JsonObject): void {
    const asked = this.params.plugin_data ?? []
    const own = new Map<string, Map<string, string>>()
    const shared = new Map<string, Map<string, string>>()
    for (const { pluginID = '', key, value } of node?.pluginData ?? []) {
      if (!key || !value) continue
      const isShared = pluginID.startsWith(SHARED)
      if (!asked.includes(isShared ? 'shared' : pluginID)) continue
      const into = isShared ? shared : own
      const name = isShared ? pluginID.slice(SHARED.length) : pluginID
      const entries = into.get(name) ?? new Map()
      // `Map.set` returns the map, so this adds the entry and stores the plugin's map in one step,
      // whether the map is new or not.
      into.set(name, entries.set(key, value))
    }
    for (const [name, found] of [
      ['pluginData', own],
      ['sharedPluginData', shared],
    ] as const)
      if (found.size > 0)
        out[name] = objectFromEntries(
          [...found].map(([plugin, entries]) => [plugin, objectFromEntries(entries)]),
        )
  }

  /**
   * Adds a component to the response's list, once per id. If the caller has no record, it is read
   * from the engine, so a component outside the converted part can be listed too.
   */
  addComponent(id: string, node = this.engine.readNode(id)): void {
    if (!node || this.components.has(id)) return
    const remote = Boolean(node.sourceLibraryKey)
    const entry: JsonObject = {
      key: node.componentKey ?? node.key ?? '',
      name: node.name ?? '',
      description: node.description ?? '',
      remote,
      documentationLinks: [],
    }
    // The entry is stored before the parent is checked. `componentSetId` is added to the same
    // object afterwards, if the parent turns out to be a component set.
    this.components.set(id, entry)
    const above = node.parentIndex?.guid
    const set = above ? this.engine.readNode(above) : null
    if (!above || !set || !isComponentSet(set)) return
    entry.componentSetId = above
    this.addComponentSet(above, set, remote)
  }

  addComponentSet(id: string, node: NodeRecord, remote: boolean): void {
    // The first call decides the entry. It may come from the set itself or from one of its
    // components, which passes its own `remote` flag.
    if (this.componentSets.has(id)) return
    const { componentKey, key, name = '', description = '' } = node
    const entry = { key: componentKey ?? key ?? '', name, description, remote, documentationLinks: [] }
    this.componentSets.set(id, entry)
  }

  /** Returns a style and adds it to the response's list of styles. Returns null if the style doesn't exist. */
  addStyle(id: string): JsonObject | null {
    // One engine call loads all styles, including remote ones, at the first request. Later lookups
    // use the map.
    this.#known ??= new Map(
      this.engine
        .styles(null, { includeRemote: true })
        .map(
          ({
            id: style,
            key = '',
            name,
            styleType,
            remote = false,
            description = '',
          }): [string, JsonObject] => [style, { key, name, styleType, remote, description }],
        ),
    )
    const style = this.#known.get(id) ?? null
    if (style) this.styles.set(id, style)
    return style
  }

  /**
   * An arrow function, because it is handed to `toRestBindings` as a bare callback and needs
   * `this`. Each variable is looked up once per `RestDocument`, and a variable that the engine
   * doesn't find keeps the given id as input.
   */
  variableAlias = (variable: string) => {
    const known = this.#aliases.get(variable)
    if (known) return known
    const alias = {
      type: 'VARIABLE_ALIAS',
      id: restIdOf(this.engine.variable(variable) ?? { id: variable }),
    } as const
    this.#aliases.set(variable, alias)
    return alias
  }

  /** Converts a layer and its children. Returns null if the REST API doesn't have its type. */
  convertLayer(
    node: NodeRecord,
    nodes: ReadonlyMap<string, NodeRecord>,
    parentWorld: Matrix,
    parent: NodeRecord | null,
    levelsLeft: number,
    keep?: ReadonlySet<string>,
    wanted?: ReadonlySet<string>,
  ): JsonObject | null {
    const type = restTypeOf(node)
    // The layer's descendants disappear with it, because the walk doesn't go below an unsupported
    // type.
    if (!type) return null
    const out: JsonObject = { id: node.guid, name: node.name ?? '', type, ...this.#common(node) }
    // A page's own transform is ignored, so absolute positions are relative to the page.
    const world = type === 'CANVAS' ? parentWorld : multiply(parentWorld, node.transform ?? IDENTITY_MATRIX)
    if (type === 'CANVAS') out.backgroundColor = node.backgroundColor
    else this.#layer(node, type, world, parent, out)
    this.addPluginData(node, out)
    // The layer itself is complete at this point. Only its children are cut off by the depth.
    if (levelsLeft <= 0) return out
    // Include everything inside a requested layer. In the layers around it, include only what leads to it.
    const below = wanted?.has(node.guid) ? undefined : keep
    // Children that have no record or aren't kept are dropped, and so are those whose conversion
    // gives null.
    const children = (node.childIds ?? []).flatMap((id) => {
      const child = nodes.get(id)
      if (!child || (below && !below.has(id))) return []
      return this.convertLayer(child, nodes, world, node, levelsLeft - 1, below, wanted) ?? []
    })
    // Pages, frames, components, instances and component sets have `children` even if the list is
    // empty. Other types, such as groups, get the key only if there are children.
    if (children.length > 0 || type === 'CANVAS' || BOXES.slice(1).includes(type)) out.children = children
    return out
  }

  /**
   * Writes defaults by omission: a missing `visible` means visible, a missing `locked` means
   * unlocked, and a missing `opacity` means 1.
   */
  #common({ visible, locked, opacity, scrollBehavior }: NodeRecord): JsonObject {
    return {
      ...(visible === false && { visible: false }),
      ...(locked && { locked: true }),
      scrollBehavior: scrollBehavior ?? 'SCROLLS',
      ...(opacity !== undefined && opacity !== 1 && { opacity }),
    }
  }

  /**
   * Fills in everything that pages don't have. It also registers the layer's styles and
   * components, and queues it for outlines if geometry was requested.
   */
  #layer(node: NodeRecord, type: string, world: Matrix, parent: NodeRecord | null, out: JsonObject): void {
    const { x: width, y: height } = node.size ?? { x: 0, y: 0 }
    const bound = toRestBindings(
      this.engine.boundVariables(node.guid) as VariableBinding[],
      this.variableAlias,
    )
    // Variables are bound by position in the engine's list, so `index` has to come from that list.
    // This holds for the effects below as well, where it is counted before unsupported ones are
    // dropped.
    const paints = (list: 'fillPaints' | 'strokePaints') =>
      (node[list] ?? []).map((paint, index) => toRestPaint(paint, bound.item(list, index)))
    Object.assign(out, {
      blendMode: node.blendMode ?? 'PASS_THROUGH',
      absoluteBoundingBox: roundedBoundingBox(world, width, height),
      constraints: {
        horizontal: node.horizontalConstraint ?? 'MIN',
        vertical: node.verticalConstraint ?? 'MIN',
      },
      fills: paints('fillPaints'),
      strokes: paints('strokePaints'),
      strokeWeight: valueOrDefault(node, 'strokeWeight'),
      strokeAlign: valueOrDefault(node, 'strokeAlign'),
      effects: (node.effects ?? []).flatMap(
        (effect, index) => toRestEffect(effect, bound.item('effects', index)) ?? [],
      ),
      ...(node.mask && { isMask: true, maskType: node.maskType ?? 'ALPHA' }),
      ...(node.dashPattern?.length && { strokeDashes: node.dashPattern }),
      ...(node.layoutGrids?.length && {
        layoutGrids: node.layoutGrids.map((grid, index) =>
          toRestLayoutGrid(grid, bound.item('layoutGrids', index)),
        ),
      }),
      ...restCornerFields(node),
      ...bordersOf(node),
      ...restLayoutFields(node, type, parent),
      ...(Object.keys(bound.node).length > 0 && { boundVariables: bound.node }),
    })
    const styles = STYLES.flatMap(([field, name]): [string, string][] => {
      // An id is written only if the engine knows the style. `addStyle` registers it at the same
      // time, so the ids in a layer's `styles` have an entry in the response's list.
      const id = idText(node[field]?.guid)
      return id && this.addStyle(id) ? [[name, id]] : []
    })
    if (styles.length > 0) out.styles = objectFromEntries(styles)
    if (isText(node.type)) this.#text(node, out)
    if (type === 'COMPONENT') this.addComponent(node.guid, node)
    if (type === 'COMPONENT_SET') this.addComponentSet(node.guid, node, Boolean(node.sourceLibraryKey))
    if (type === 'INSTANCE') this.#instance(node, out)
    if (this.params.geometry !== 'paths') return
    // This matrix is relative to the parent, unlike `absoluteBoundingBox`, which is computed from
    // `world`.
    out.relativeTransform = toRestMatrix(node.transform ?? IDENTITY_MATRIX)
    out.size = { x: roundToThousandths(width), y: roundToThousandths(height) }
    // Groups, sections and slices get a transform and a size, but no outline.
    if (type !== 'GROUP' && type !== 'SECTION' && type !== 'SLICE') this.#shapes.push({ out, node })
  }

  #text(node: NodeRecord, out: JsonObject): void {
    const { characters = '', characterStyleIDs = [], styleOverrideTable = [] } = node.textData ?? {}
    // The font's line height is a factor of the font size: 1.2 with size 20 gives 24. Without
    // derived text data it stays undefined and no computed height is passed on.
    const line = node.derivedTextData?.fontMetaData?.[0]?.fontLineHeight
    const size = node.fontSize ?? 12
    out.characters = characters
    out.style = toRestTextStyle(node, undefined, line === undefined ? undefined : line * size)
    out.characterStyleOverrides = characterStyleIDs
    // The keys are the style ids that `characterStyleOverrides` mentions. A style without an id is
    // stored under 0.
    out.styleOverrideTable = objectFromEntries(
      styleOverrideTable.map((style) => [
        String(style.styleID ?? 0),
        toRestTextStyle(style as NodeRecord, node),
      ]),
    )
  }

  #instance(node: NodeRecord, out: JsonObject): void {
    const info = this.engine.componentInfo(node.guid)
    // If the engine has no information on the instance, the response gets no `componentId`, just
    // an empty list of overrides.
    if (info?.main) {
      out.componentId = info.main.ref
      this.addComponent(info.main.ref)
    }
    if (info?.properties.length)
      out.componentProperties = objectFromEntries(
        info.properties.map(({ name, type, value }) => [name, { type, value }]),
      )
    out.overrides = (info?.overrides ?? []).map(({ ref, fields }) => ({
      id: ref,
      overriddenFields: fields.map(restOverrideName),
    }))
  }

  /**
   * Adds the outlines of all layers to the response. Call this after all layers have been converted. It is a separate
   * step because some layers have to be rendered to get their outlines.
   */
  async addOutlines(): Promise<void> {
    for (const { out, node } of this.#shapes) {
      out.fillGeometry = await this.#outline(node, String(out.type))
      out.strokeGeometry = []
    }
  }

  /**
   * Boxes and full ellipses are computed from their size, which avoids a render. Other layers are
   * exported as SVG and parsed. `type` is the REST name, so a `ROUNDED_RECTANGLE` arrives here as
   * `RECTANGLE`.
   */
  async #outline(node: NodeRecord, type: string): Promise<OutlinePath[]> {
    const { x = 0, y = 0 } = node.size ?? {}
    if (BOXES.includes(type)) return [{ path: roundedRectPath(x, y, radiiOf(node)), windingRule: 'NONZERO' }]
    if (type === 'ELLIPSE' && isFullEllipse(node))
      return [{ path: ellipsePath(x, y), windingRule: 'NONZERO' }]
    // Only layers that would need a render are affected by this. A hidden rectangle has already
    // got its path above.
    if (node.visible === false) return []
    const svg = await exportSvg(this.engine, node.guid)
    // A failed export gives an empty list, so one layer without an outline doesn't stop the
    // response.
    return svg ? parseFilledPaths(svg) : []
  }
}

/** Renders a layer as SVG. Returns null if this isn't possible. */
async function exportSvg(engine: RestEngine, id: string): Promise<string | null> {
  const answer = await exportWhenReady(engine, [id], OUTLINE)
  return answer.status === 'ok' && 'bytes' in answer ? new TextDecoder().decode(answer.bytes) : null
}

/** Returns the ids of the requested layers on a page and of all their ancestors. */
function withAncestorIds(nodes: ReadonlyMap<string, NodeRecord>, ids: ReadonlySet<string>): Set<string> {
  const parents = new Map<string, string>()
  // Inverts the lists of children, to make it possible to climb from a layer to its page.
  for (const { guid, childIds = [] } of nodes.values()) for (const child of childIds) parents.set(child, guid)
  const keep = new Set<string>()
  // If page `0:1` has a frame `1:2` that contains a text `1:3`, a request for `1:3` keeps all
  // three. An id that isn't on this page adds nothing, so the result can be empty.
  for (const id of ids)
    for (let up: string | undefined = nodes.has(id) ? id : undefined; up; up = parents.get(up)) keep.add(up)
  return keep
}

/**
 * The order of `CORNER_FIELDS` determines both `rectangleCornerRadii` and the corners of the
 * computed outline.
 */
const radiiOf = (node: NodeRecord): number[] =>
  CORNER_FIELDS.map((corner) => effectiveCornerRadius(node, corner))

function restCornerFields(node: NodeRecord): JsonObject {
  const radii = radiiOf(node)
  if (radii.every((radius) => radius === 0)) return {}
  // Radii of 8, 8, 8, 8 become `cornerRadius: 8`, while 8, 8, 0, 0 become a list in
  // `rectangleCornerRadii`. Square corners were handled above and give no fields, not even the
  // smoothing.
  const isEven = radii.every((radius) => radius === radii[0])
  return {
    ...(isEven ? { cornerRadius: radii[0] } : { rectangleCornerRadii: radii }),
    ...(node.cornerSmoothing && { cornerSmoothing: node.cornerSmoothing }),
  }
}

const bordersOf = (node: NodeRecord): JsonObject =>
  node.borderStrokeWeightsIndependent
    ? {
        individualStrokeWeights: {
          top: effectiveSideWeight(node, 'borderTopWeight'),
          right: effectiveSideWeight(node, 'borderRightWeight'),
          bottom: effectiveSideWeight(node, 'borderBottomWeight'),
          left: effectiveSideWeight(node, 'borderLeftWeight'),
        },
      }
    : {}

/** Whether a layer's width and height adapt to its content. */
function hugsContentByAxis(node: NodeRecord): { x: boolean; y: boolean } {
  const { textAutoResize: auto } = node
  if (isText(node.type))
    return { x: auto === 'WIDTH_AND_HEIGHT', y: auto === 'WIDTH_AND_HEIGHT' || auto === 'HEIGHT' }
  if (!isAutoLayoutMode(node.stackMode)) return { x: false, y: false }
  // The defaults of the axes differ: an unset primary sizing counts as hugging, an unset counter
  // sizing as fixed. A `HORIZONTAL` frame with neither set therefore hugs its width but not its
  // height.
  const primary = node.stackPrimarySizing !== 'FIXED'
  const counter = node.stackCounterSizing !== undefined && node.stackCounterSizing !== 'FIXED'
  return node.stackMode === 'HORIZONTAL' ? { x: primary, y: counter } : { x: counter, y: primary }
}

function restLayoutFields(node: NodeRecord, restType: string, parent: NodeRecord | null): JsonObject {
  const hug = hugsContentByAxis(node)
  const flow = isAutoLayoutMode(parent?.stackMode)
  const along = parent?.stackMode === 'HORIZONTAL' ? 'x' : 'y'
  // A child fills its parent along the flow if it grows, and across the flow if it is stretched.
  // In a `HORIZONTAL` parent, a grow of 1 makes the width `FILL`, and `STRETCH` does so for the
  // height.
  const fills = (axis: 'x' | 'y') =>
    flow && (axis === along ? (node.stackChildPrimaryGrow ?? 0) > 0 : node.stackChildAlignSelf === 'STRETCH')
  // Filling the parent takes precedence over hugging the content, if a layer is set to do both on
  // one axis.
  const sizing = (axis: 'x' | 'y') => (fills(axis) ? 'FILL' : hug[axis] ? 'HUG' : 'FIXED')
  const holdsLayers = BOXES.slice(1).includes(restType)
  const { stackMode = 'NONE' } = node
  // Sizing is written for children of auto layout, for auto layout frames and for texts. The
  // padding and alignment fields need a container type with a layout mode of its own.
  return {
    ...((flow || isAutoLayoutMode(stackMode) || isText(node.type)) && {
      layoutSizingHorizontal: sizing('x'),
      layoutSizingVertical: sizing('y'),
    }),
    ...(node.stackPositioning === 'ABSOLUTE' && flow && { layoutPositioning: 'ABSOLUTE' }),
    ...(holdsLayers && { clipsContent: node.frameMaskDisabled !== true }),
    ...(holdsLayers &&
      stackMode !== 'NONE' && {
        layoutMode: stackMode,
        itemSpacing: valueOrDefault(node, 'stackSpacing'),
        paddingLeft: valueOrDefault(node, 'stackHorizontalPadding'),
        paddingTop: valueOrDefault(node, 'stackVerticalPadding'),
        paddingRight: valueOrDefault(node, 'stackPaddingRight'),
        paddingBottom: valueOrDefault(node, 'stackPaddingBottom'),
        primaryAxisAlignItems: node.stackPrimaryAlignItems ?? 'MIN',
        counterAxisAlignItems: node.stackCounterAlignItems ?? 'MIN',
        ...(node.stackWrap === 'WRAP' && {
          layoutWrap: 'WRAP',
          counterAxisSpacing: valueOrDefault(node, 'stackCounterSpacing'),
        }),
      }),
  }
}

const responseHeader = ({ name, lastModified, version }: Context) => ({
  name,
  lastModified: new Date(lastModified).toISOString(),
  editorType: 'vuzir',
  version,
})

export async function createFileJson(
  engine: RestEngine,
  params: ReadParams,
  context: Context,
): Promise<JsonObject> {
  // One `RestDocument` serves the whole file, so a component or style used on several pages is
  // listed once.
  const reading = new RestDocument(engine, params)
  const document = reading.convertDocument()
  await reading.addOutlines()
  return { ...responseHeader(context), document, ...reading.referencedAssets }
}

export async function createNodesJson(
  engine: RestEngine,
  params: ReadParams,
  context: Context,
): Promise<JsonObject> {
  // The ids are taken out of the parameters, because `convertDocument` would otherwise use them as
  // a filter if `0:0` is requested.
  const { ids = [], ...rest } = params
  const nodes = new Map<string, JsonObject | null>()
  for (const id of ids) {
    // Each layer gets its own `RestDocument`, so that the lists beside it contain only the
    // components and styles used in that layer.
    const reading = new RestDocument(engine, rest)
    try {
      const document = reading.convertSubtree(id)
      await reading.addOutlines()
      // If the layer wasn't found, `document` is null and so is the entry. The id still appears in
      // the response.
      nodes.set(id, document && { document, ...reading.referencedAssets })
    } catch {
      // If one layer fails, still return the others.
      nodes.set(id, null)
    }
  }
  return { ...responseHeader(context), err: null, nodes: objectFromEntries(nodes) }
}
