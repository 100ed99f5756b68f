/*
 * Answers Dev Mode's questions about one state of a document: its layer tree, positions, statuses,
 * annotations and the input from which a layer's code is generated. `ViewerDoc` reads from the
 * engine on demand and keeps answers in maps keyed by page, layer or parent. `layerTree` and
 * `geometryOf` both fill the map of parents that `parentOf` consults, so neither has to be called
 * first. `readInspectInput` combines a layer with what its parent, siblings, variables and styles
 * contribute.
 */
import type { NodeRecord, ReadCalls } from '../../../../engine/index.ts'
import { p3ToWideColor } from '../../../shared/design/wide-colors.ts'
import { paddingPlusBorderOf } from '../../../shared/dev/css-layer.ts'
import {
  type BoundVariable,
  type InspectedParent,
  type InspectInput,
  layerSize,
} from '../../../shared/dev/inspection.ts'
import { formatAnnotations, type ShownNote } from '../../../shared/dev/notes.ts'
import { readDevStatus, type ShownDevStatus, statusIn, statusOf } from '../../../shared/dev/statuses.ts'
import { BORDER_FIELDS } from '../../../shared/document/default-values.ts'
import { mapNestedValues } from '../../../shared/document/index.ts'
import {
  canHaveStatus,
  isAutoLayoutMode,
  isComponentSet,
  isGroup,
  isLayer,
} from '../../../shared/document/layer-kinds.ts'
import {
  assignGridCells,
  GRID_CELL_FIELDS,
  type GridCellLayout,
  type Place,
} from '../../../shared/geometry/grid-cells.ts'
import { type GridAxis, tracksOf } from '../../../shared/geometry/grid-tracks.ts'
import {
  type Box,
  boundsOfLayer,
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  unionBoxes,
} from '../../../shared/geometry/matrix.ts'
import { hugsContent, sizingOf } from '../../../shared/geometry/sizing.ts'
import { type Color, type EngineNodeChange, MODEL, type Vector } from '../../../shared/schema/index.ts'
import { withVisibleStyle } from '../../../shared/text/visible-styles.ts'
import { FIELDS_BY_PROPERTY } from '../../../shared/variables/fields.ts'
import type { AssetNode } from './assets.ts'

/**
 * The engine functions with which Dev Mode reads a document. The engine may contain the open document or an earlier
 * version of it.
 */
export type ViewerEngine = Pick<
  ReadCalls,
  | 'layerTree'
  | 'readNode'
  | 'readNodes'
  | 'styles'
  | 'variableCollections'
  | 'variable'
  | 'variableModes'
  | 'boundVariables'
>

export interface TreeNode {
  id: string
  name: string
  type: string
  /** The id of the parent. Null for layers directly on the page. */
  parent: string | null
  /** The ids of the children from front to back, as in the list of layers. */
  children: string[]
  visible: boolean
  stackMode: EngineNodeChange['stackMode']
  stackWrap: EngineNodeChange['stackWrap']
  group: boolean
  stateGroup: boolean
  booleanOperation: EngineNodeChange['booleanOperation']
}
export interface LayerTree {
  page: string
  nodes: Map<string, TreeNode>
  roots: string[]
}
/**
 * A layer's placement relative to its parent. `transform` leads into the parent's coordinates, so
 * `boundsOnPage` has to multiply it by those of the ancestors. `parent` is null if the node above
 * isn't a layer.
 */
export interface Geometry {
  transform: Matrix
  size: Vector
  parent: string | null
  type: string
}
export interface StatusEntry {
  id: string
  name: string
  status: ShownDevStatus | null
  workflow: string
}
export interface AnnotationEntry {
  id: string
  notes: ShownNote[]
}

const COLORS: ReadonlySet<string> = new Set(['Color'])
/**
 * Limits the climb in `boundsOnPage`, so that a cycle of parents can't keep it running forever.
 */
const MAX_ANCESTORS = 256
const NODES_PER_READ = 500
const STATUS_FIELDS = ['name', 'sectionStatusInfo', 'editInfo', 'pluginData']
/**
 * The parent goes into the inspect input and to `sizingOf` with these fields, so whatever a
 * child's code needs to know about its parent has to be listed here.
 */
const PARENT_FIELDS = [
  'type',
  'name',
  'size',
  'stackMode',
  'stackPrimarySizing',
  'gridRows',
  'gridColumns',
  'gridReflowEnabled',
  'stackSpacing',
  'stackWrap',
  'stackPrimaryAlignItems',
  'stackReverseZIndex',
  'resizeToFit',
]

const GRID_FIELDS = [
  'stackMode',
  'stackPrimarySizing',
  'stackCounterSizing',
  'gridColumns',
  'gridColumnSizes',
  'gridRows',
  'gridRowSizes',
  'gridReflowEnabled',
]
const FILL_SIZING_FIELDS = [
  'type',
  'size',
  'arcData',
  'fillPaints',
  'strokePaints',
  'strokeWeight',
  'strokeAlign',
  'dashPattern',
  'bordersTakeSpace',
  'frameMaskDisabled',
  'borderStrokeWeightsIndependent',
  ...BORDER_FIELDS,
  'stackMode',
  'stackChildPrimaryGrow',
  'stackPositioning',
  'stackHorizontalPadding',
  'stackPaddingRight',
  'stackVerticalPadding',
  'stackPaddingBottom',
]

/**
 * Reads a document for Dev Mode. All results are cached, so components can request them each time they render. After
 * the document has changed, create a new instance.
 */
export class ViewerDoc {
  private readonly trees = new Map<string, LayerTree>()
  /**
   * The parents found so far. A stored null means that the layer has no parent layer, while a
   * missing key means that it hasn't been looked up yet.
   */
  private readonly parents = new Map<string, string | null>()
  private readonly geometry = new Map<string, Geometry | null>()
  private styleNames: ReadonlyMap<string, string> | null = null
  private collections: ReadonlyMap<string, { name: string; modes: ReadonlyMap<string, string> }> | null = null
  private readonly statusCache = new Map<string, StatusEntry[]>()
  private readonly rows = new Map<string, readonly string[]>()
  /**
   * Keyed by the id of the grid. `places` is keyed by child id, so that `determinesTrackSize` can
   * look up a child directly. Null if the grid can't be read.
   */
  private readonly grids = new Map<
    string,
    | (Omit<GridCellLayout, 'places'> & { isTight: Record<GridAxis, boolean>; places: Map<string, Place> })
    | null
  >()
  private readonly fills = new Map<string, number>()
  /**
   * For each parent, the visible children in front of its backmost absolutely positioned child.
   */
  private readonly onPlaced = new Map<string, ReadonlySet<string>>()
  private readonly masks = new Map<string, readonly string[]>()
  private isP3: boolean | null = null
  private readonly annotationCache = new Map<string, AnnotationEntry[]>()

  constructor(readonly engine: ViewerEngine) {}

  layerTree(pageId: string): LayerTree {
    return cached(this.trees, pageId, () => {
      const nodes = new Map<string, TreeNode>()
      let roots: string[] | undefined
      for (const row of this.engine.layerTree(pageId)) {
        // The page's own row supplies the order of the top layers but isn't a node of the tree.
        // The engine lists children from back to front, so they are reversed.
        if (row.guid === pageId) {
          roots = row.childIds?.toReversed()
          continue
        }
        const parent = row.parentIndex?.guid
        nodes.set(row.guid, treeNode(row, parent && parent !== pageId ? parent : null))
      }
      // Without a row or child list for the page, the top layers are the nodes without a parent,
      // in the order in which the engine returned them.
      roots ??= [...nodes.values()].filter((node) => node.parent === null).map((node) => node.id)
      // Afterwards `parentOf` can answer for the layers of this page without reading from the
      // engine.
      for (const { id, parent } of nodes.values()) this.parents.set(id, parent)
      return { page: pageId, nodes, roots }
    })
  }

  /**
   * Distinguishes a stored null from a missing entry, which `??` alone can't. A layer known to
   * have no parent returns null at once. An unknown one is read by `geometryOf`, which also stores
   * its parent.
   */
  parentOf(id: string): string | null {
    return this.parents.get(id) ?? (this.parents.has(id) ? null : (this.geometryOf(id)?.parent ?? null))
  }

  geometryOf(id: string): Geometry | null {
    return cached(this.geometry, id, () => {
      const node = this.engine.readNode(id, { fields: ['transform', 'size', 'parentIndex'] })
      if (!node) return null
      const above = node.parentIndex?.guid
      // The id above may be that of a page, which doesn't count as a parent. Its type tells the
      // two apart.
      const type = above && this.engine.readNode(above, { fields: ['type'] })?.type
      const parent = above && isLayer(type || undefined) ? above : null
      if (!this.parents.has(id)) this.parents.set(id, parent)
      return { transform: node.transform ?? IDENTITY_MATRIX, size: layerSize(node), parent, type: node.type }
    })
  }

  /**
   * Climbs from the layer to the page and multiplies each ancestor's transform from the left,
   * since it applies after the inner ones. With plain offsets, a layer at (10, 5) in a frame at
   * (100, 50) ends up at (110, 55). If an ancestor can't be read, the climb ends there.
   */
  boundsOnPage(id: string): Box | null {
    const node = this.geometryOf(id)
    if (!node) return null
    let matrix = node.transform
    let above = this.parentOf(id)
    for (let i = 0; above !== null && i < MAX_ANCESTORS; i++) {
      const parent = this.geometryOf(above)
      if (!parent) break
      matrix = multiply(parent.transform, matrix)
      above = this.parentOf(above)
    }
    return boundsOfLayer(matrix, node.size)
  }

  unionBox(ids: readonly string[]): Box | null {
    return unionBoxes(ids.map((id) => this.boundsOnPage(id)).filter((box) => box !== null))
  }

  /** Returns the names of all styles by their ids, including styles from libraries. */
  styleNamesById(): ReadonlyMap<string, string> {
    // A failed read is stored as an empty map, so this instance doesn't try it again.
    this.styleNames ??= new Map(
      emptyIfUnreadable(() => this.engine.styles(null, { includeRemote: true })).map(({ id, name }) => [
        id,
        name,
      ]),
    )
    return this.styleNames
  }

  collectionsById() {
    this.collections ??= new Map(
      emptyIfUnreadable(() => this.engine.variableCollections({ includeRemote: true })).map(
        ({ id, name, modes }) => [
          id,
          { name, modes: new Map(modes.map((mode) => [mode.modeId, mode.name])) },
        ],
      ),
    )
    return this.collections
  }

  /**
   * Returns a layer's variables, keyed by the property they are bound to. It joins the bindings,
   * the mode that applies to the layer in each collection, and the names of collections and modes.
   */
  boundVariablesOf(id: string): Record<string, BoundVariable> {
    const found: Record<string, BoundVariable> = {}
    const bound = emptyIfUnreadable(() => this.engine.boundVariables(id))
    if (!bound.length) return found
    const modes = new Map(
      emptyIfUnreadable(() => this.engine.variableModes(id)).map((each) => [
        each.collectionId,
        each.resolvedModeId,
      ]),
    )
    for (const { target, variable } of bound) {
      const info = this.engine.variable(variable)
      // A binding whose variable can't be found is left out. If just the collection is unknown,
      // the variable stays, with null for collection and mode.
      if (!info) continue
      const collectionId = String(info.collectionId)
      const collection = this.collectionsById().get(collectionId)
      found[target] = {
        name: info.name,
        codeSyntax: (info.codeSyntax ?? {}) as BoundVariable['codeSyntax'],
        collection: collection?.name ?? null,
        mode: collection?.modes.get(modes.get(collectionId) ?? '') ?? null,
      }
    }
    return found
  }

  /**
   * Returns the variables of a text layer that have a visible effect. A variable has none if all characters override
   * its property with styles of their own.
   */
  private visibleVariablesOf(own: NodeRecord, seen: NodeRecord): Record<string, BoundVariable> {
    // Compares by identity, so arrays such as `fillPaints` count as unchanged only if both records
    // share the same one. Properties missing from `FIELDS_BY_PROPERTY` give an empty list, for
    // which `every` is true, so their variables are kept.
    const isSeen = (field: keyof NodeRecord) => own[field] === seen[field]
    return Object.fromEntries(
      Object.entries(this.boundVariablesOf(own.guid)).filter(([target]) =>
        target.startsWith('fillPaints')
          ? isSeen('fillPaints')
          : (FIELDS_BY_PROPERTY[target as 'FONT_SIZE'] ?? []).every((field) =>
              isSeen(field as keyof NodeRecord),
            ),
      ),
    )
  }

  /** Returns the layers with a status, such as "Ready for dev", in the order of the list of layers. */
  devStatuses(pageId: string): StatusEntry[] {
    return cached(this.statusCache, pageId, () => {
      // Read the layers level by level. Loading the whole layer tree would take too long on a large page.
      const entries: StatusEntry[] = []
      const walk = (parent: string) => {
        // `reverse` changes the array in place, which is possible because `childIds` returns a
        // copy.
        const ids = this.childIds(parent).reverse()
        for (const node of ids.length
          ? this.engine.readNodes(ids, { fields: STATUS_FIELDS, rough: true })
          : []) {
          if (!canHaveStatus(node.type)) continue
          const { guid: id, name = '' } = node
          const workflow = statusIn(node.pluginData, readDevStatus(node.sectionStatusInfo?.status))
          if (workflow) entries.push({ id, name, status: statusOf(node), workflow })
          // Descends into sections alone, so layers inside a frame aren't searched. A section
          // precedes its contents: if section S contains A and lies in front of frame F, and each
          // has a status, the order is S, A, F.
          if (node.type === 'SECTION') walk(id)
        }
      }
      walk(pageId)
      return entries
    })
  }

  annotations(pageId: string): AnnotationEntry[] {
    return cached(this.annotationCache, pageId, () => {
      const ids = [...this.layerTree(pageId).nodes.keys()]
      const entries: AnnotationEntry[] = []
      // With 1200 layers, this makes three reads, of 500, 500 and 200 ids.
      for (let at = 0; at < ids.length; at += NODES_PER_READ)
        for (const { guid, annotations } of this.engine.readNodes(ids.slice(at, at + NODES_PER_READ), {
          fields: ['annotations'],
        })) {
          if (!annotations?.length) continue
          // The batches fetch one field per layer. A full read follows just for layers with
          // annotations, because `formatAnnotations` receives the whole node.
          const node = this.engine.readNode(guid)
          if (node)
            entries.push({ id: guid, notes: formatAnnotations({ ...withVisibleStyle(node), annotations }) })
        }
      return entries
    })
  }

  /**
   * `children` keeps the engine's order from back to front, unlike `TreeNode.children`. The result
   * is null if the layer doesn't exist.
   */
  readAssetNode(id: string): AssetNode | null {
    const node = this.engine.readNode(id, {
      fields: ['name', 'type', 'visible', 'size', 'fillPaints', 'resizeToFit'],
      childIds: true,
    })
    return (
      node && {
        id: node.guid,
        name: node.name ?? '',
        type: isGroup(node) ? 'GROUP' : node.type,
        visible: node.visible !== false,
        size: layerSize(node),
        fillPaints: node.fillPaints,
        children: node.childIds ?? [],
      }
    )
  }

  /** Returns everything that is needed to generate a layer's code, or null if the layer doesn't exist. */
  readInspectInput(id: string): InspectInput | null {
    const wraps = (node: NodeRecord) => node.stackWrap === 'WRAP'
    // Colours are converted before `withVisibleStyle` runs, so both `own` and `node` start from
    // the same converted values. `visibleVariablesOf` depends on this when it compares them.
    const own = this.inSrgb(this.engine.readNode(id))
    if (!own) return null
    const node = withVisibleStyle(own)
    const parentId = this.parentOf(id)
    const parent = parentId === null ? null : this.engine.readNode(parentId, { fields: PARENT_FIELDS })
    const styleOf = (style: EngineNodeChange['styleIdForFill']) =>
      style?.guid === undefined ? undefined : this.styleNamesById().get(style.guid)
    // The layers in the flow of the same parent. With [a, b, c], a has `first` true and `after` 2,
    // and c has `after` 0. Without an auto-layout parent, the row is empty, which gives false and
    // 0.
    const row =
      parentId !== null && isAutoLayoutMode(parent?.stackMode) ? this.autoLayoutChildren(parentId) : []
    // `holdsRow` and `holdsColumn` are present only under a grid. `fillFrom` is 0 unless the row
    // has at least two layers, as a single one shares its space with nobody. A layer that is
    // itself a mask gets no `mask`.
    return {
      node,
      parentStackMode: parent?.stackMode ?? null,
      parent,
      parentInFlow: parentId !== null && this.isInAutoLayout(parentId),
      first: row[0] === id,
      after: row.length - 1 - row.indexOf(id),
      ...(parentId !== null &&
        parent?.stackMode === 'GRID' && {
          holdsRow: this.determinesTrackSize(id, parentId, 'rows'),
          holdsColumn: this.determinesTrackSize(id, parentId, 'columns'),
        }),
      tracks: (node.stackMode === 'GRID' && this.grid(id)) || undefined,
      fillFrom: parentId !== null && parent && row.length > 1 ? this.minFillLength(parentId, parent) : 0,
      holdsPlaced: this.hasAbsoluteChildren(id),
      isEmpty: isAutoLayoutMode(node.stackMode) && this.autoLayoutChildren(id).length === 0,
      mask: parentId === null || node.mask ? undefined : this.maskOf(id, parentId),
      childrenFill: wraps(node) && this.areChildrenStretched(id),
      variables: node === own ? this.boundVariablesOf(id) : this.visibleVariablesOf(own, node),
      styles: {
        fill: styleOf(node.styleIdForFill),
        stroke: styleOf(node.styleIdForStrokeFill),
        text: styleOf(node.styleIdForText),
        effect: styleOf(node.styleIdForEffect),
      },
    }
  }

  /**
   * Converts a layer's colours to sRGB, as code expects them. In a document with the Display P3 profile, the same
   * numbers mean other colours.
   */
  private inSrgb<Node extends object | null>(node: Node): Node {
    // The profile belongs to the document, so one read serves the whole instance.
    this.isP3 ??=
      this.engine.readNode('0:0', { fields: ['documentColorProfile'] })?.documentColorProfile === 'DISPLAY_P3'
    if (!node || !this.isP3) return node
    const convert = (_def: string, color: object) => p3ToWideColor(color as Color)
    return mapNestedValues(MODEL, 'NodeChange', node, COLORS, convert) as Node
  }

  /** Whether a layer has visible children that auto layout doesn't position. */
  hasAbsoluteChildren(id: string): boolean {
    // Compares counts. With auto layout, four visible children of which three are positioned give
    // 4 > 3, so one is absolute. Without auto layout, the second number is 0, and a single visible
    // child is enough.
    const node = this.engine.readNode(id, { fields: ['stackMode'], childIds: true })
    const shown = this.visibleChildren(id)
    return shown.length > (isAutoLayoutMode(node?.stackMode) ? this.autoLayoutChildren(id).length : 0)
  }

  /** Whether an auto-layout child has an absolutely positioned sibling behind it. */
  isAboveAbsoluteSibling(id: string): boolean {
    const parent = this.parentOf(id)
    if (parent === null || !this.isInAutoLayout(id)) return false
    // The set is stored per parent. For [a, P, b, c] with P absolute, it holds b and c. It may
    // contain absolute layers too, but the check above has already ruled them out for `id`.
    return cached(this.onPlaced, parent, () => {
      const shown = this.visibleChildren(parent)
      const placed = shown.findIndex((child) => child.stackPositioning === 'ABSOLUTE')
      return new Set(placed < 0 ? [] : shown.slice(placed + 1).map(({ guid }) => guid))
    }).has(id)
  }

  /** Returns the visible children that auto layout positions, in their order. */
  private autoLayoutChildren(id: string): readonly string[] {
    // Doesn't check that the layer uses auto layout; the callers do that first.
    return cached(this.rows, id, () =>
      this.visibleChildren(id).flatMap((child) =>
        child.stackPositioning === 'ABSOLUTE' ? [] : [child.guid],
      ),
    )
  }

  /**
   * Whether a layer that fills its grid cell determines the size of its rows or columns. This is the case if they
   * contain only such layers, and the grid has no free space to distribute among them.
   */
  private determinesTrackSize(id: string, parent: string, axis: GridAxis): boolean {
    const grid = this.grid(parent)
    const place = grid?.places.get(id)
    // A hidden or absolutely positioned child has no place, so it determines nothing.
    if (!grid || !place || !grid.isTight[axis]) return false
    const [from, span] = axis === 'rows' ? [place.row, place.rows] : [place.column, place.columns]
    // Each track that the layer covers must be open. With `row` 1 and `rows` 2, these are
    // `open.rows[1]` and `open.rows[2]`.
    return grid.open[axis].slice(from, from + span).every(Boolean)
  }

  private grid(id: string) {
    return cached(this.grids, id, () => {
      const ids = [...this.autoLayoutChildren(id)]
      const grid = this.engine.readNode(id, { fields: GRID_FIELDS })
      if (!grid) return null
      const cells = ids.length ? this.engine.readNodes(ids, { fields: [...GRID_CELL_FIELDS] }) : []
      const { places, ...tracks } = assignGridCells(grid, cells)
      // An axis is tight if the grid hugs its content, or if a flexible track takes up the free
      // space. `places` follows the order of `cells`, so the two are joined by index.
      return {
        isTight: {
          columns: hugsContent(grid, 'x') || hasFlexibleTracks(grid, 'columns'),
          rows: hugsContent(grid, 'y') || hasFlexibleTracks(grid, 'rows'),
        },
        places: new Map(cells.map((cell, i) => [cell.guid, places[i]])),
        ...tracks,
      }
    })
  }

  /**
   * Returns the minimum length of layers that fill the free space of an auto-layout frame: the largest sum of padding
   * and border among them. Browsers distribute only the space that remains beyond this length.
   */
  private minFillLength(id: string, parent: InspectedParent): number {
    // The cache key is the id alone, so `parent` has to be the record of that same layer.
    return cached(this.fills, id, () => {
      if (parent.stackMode === 'GRID' || !isAutoLayoutMode(parent.stackMode)) return 0
      const axis = parent.stackMode === 'HORIZONTAL' ? 'x' : 'y'
      const filling = this.engine
        .readNodes([...this.autoLayoutChildren(id)], { fields: FILL_SIZING_FIELDS })
        .filter((layer) => sizingOf(layer, parent, axis) === 'FILL')
      // The leading 0 is the answer if no layer fills; without it, `Math.max` would return
      // -Infinity. On the x axis, left 12 and right 8 give 20, and a second layer with a sum of 16
      // leaves it at 20.
      return Math.max(
        0,
        ...filling.map((layer) => {
          const [top, right, bottom, left] = paddingPlusBorderOf(layer)
          return axis === 'x' ? left + right : top + bottom
        }),
      )
    })
  }

  /** Returns the mask that applies to a layer: the nearest visible mask behind it with the same parent. */
  private maskOf(id: string, parent: string): NodeRecord | undefined {
    const ids = this.childIds(parent)
    const masks = cached(this.masks, parent, () =>
      (ids.length ? this.engine.readNodes(ids, { fields: ['mask', 'visible'], rough: true }) : []).flatMap(
        ({ guid, mask, visible }) => (mask && visible !== false ? [guid] : []),
      ),
    )
    if (!masks.length) return undefined
    const at = ids.indexOf(id)
    // For children [m, a, n, b] with masks m and n, a gets m and b gets n. A layer behind the
    // first mask gets none.
    const mask = masks.findLast((each) => ids.indexOf(each) < at)
    return (mask && this.engine.readNode(mask)) || undefined
  }

  private visibleChildren(id: string) {
    const ids = this.childIds(id)
    const fields = ['visible', 'stackPositioning']
    return ids.length ? this.engine.readNodes(ids, { fields }).filter((each) => each.visible !== false) : []
  }

  private isInAutoLayout(id: string): boolean {
    const above = this.parentOf(id)
    // A layer directly on the page counts as in the flow, since no frame positions it absolutely.
    if (above === null) return true
    const [own, around] = [id, above].map((each) =>
      this.engine.readNode(each, { fields: ['stackPositioning', 'stackMode'] }),
    )
    return isAutoLayoutMode(around?.stackMode) && own?.stackPositioning !== 'ABSOLUTE'
  }

  /**
   * Returns a new array, which callers may reorder. It is empty if the layer doesn't exist.
   */
  private childIds(id: string): string[] {
    return [...(this.engine.readNode(id, { fields: [], childIds: true })?.childIds ?? [])]
  }

  /**
   * Without children the answer is false, whereas `every` alone would be true for an empty list.
   * Hidden children count as well.
   */
  private areChildrenStretched(id: string): boolean {
    const ids = this.childIds(id)
    const children = ids.length ? this.engine.readNodes(ids, { fields: ['stackChildAlignSelf'] }) : []
    return children.length > 0 && children.every((child) => child.stackChildAlignSelf === 'STRETCH')
  }
}

const hasFlexibleTracks = (grid: NodeRecord, axis: GridAxis) =>
  tracksOf(grid, axis).some(({ sizing }) => sizing.type === 'FLEX')

/**
 * Checks `has` rather than the value, because null and 0 are answers worth keeping. If `answer`
 * throws, nothing is stored and the next call tries again. Callers share the stored object, so
 * they mustn't change it.
 */
function cached<T>(cache: Map<string, T>, key: string, answer: () => T): T {
  if (!cache.has(key)) cache.set(key, answer())
  return cache.get(key) as T
}

/**
 * Returns an empty list if reading fails. This is only used for names, without which the generated code is less
 * readable but still correct.
 */
function emptyIfUnreadable<T>(read: () => T[]): T[] {
  // The error is dropped here, so callers can't tell a failed read from an empty document.
  try {
    return read()
  } catch {
    return []
  }
}

/**
 * Takes `parent` from the caller, who has already replaced the page by null. A layer counts as
 * visible unless `visible` is false.
 */
const treeNode = (row: NodeRecord, parent: string | null): TreeNode => ({
  id: row.guid,
  name: row.name ?? '',
  type: row.type ?? 'FRAME',
  parent,
  children: row.childIds?.toReversed() ?? [],
  visible: row.visible !== false,
  stackMode: row.stackMode,
  stackWrap: row.stackWrap,
  group: isGroup(row),
  stateGroup: isComponentSet(row),
  booleanOperation: row.booleanOperation,
})
