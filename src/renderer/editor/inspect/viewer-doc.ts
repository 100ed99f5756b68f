import type { NodeRecord, ReadCalls } from '../../../../engine/index.ts'
import { type BoundVariable, type InspectInput, sizeOf } from '../../../shared/dev/inspection.ts'
import { annotationsOf, type ShownNote } from '../../../shared/dev/notes.ts'
import { devStatusOf, type ShownDevStatus, statusIn, statusOf } from '../../../shared/dev/statuses.ts'
import { isComponentSet, isFlow, isGroup, isLayer, takesStatus } from '../../../shared/document/kinds.ts'
import {
  type Box,
  IDENTITY,
  type Matrix,
  multiply,
  placedBox,
  unionBoxes,
} from '../../../shared/geometry/matrix.ts'
import { hugs, sizingOf } from '../../../shared/geometry/sizing.ts'
import type { EngineNodeChange, Vector } from '../../../shared/schema/index.ts'
import type { AssetNode } from './assets.ts'

/** What a viewer asks of an engine: the editor's own, or that of an older version. */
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
  /** Null on the page itself. */
  parent: string | null
  /** Front-most first, as in the Layers panel. */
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

const MOST_ANCESTORS = 256
const NODES_A_CALL = 500
const STATUS_FIELDS = ['name', 'sectionStatusInfo', 'editInfo', 'pluginData']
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

/**
 * What developers read of one version of a document. Every answer is kept, so a screen may ask again whenever it is
 * drawn; after a change of the document make a new one.
 */
export class ViewerDoc {
  private readonly trees = new Map<string, LayerTree>()
  private readonly parents = new Map<string, string | null>()
  private readonly geometry = new Map<string, Geometry | null>()
  private styleNames: ReadonlyMap<string, string> | null = null
  private collections: ReadonlyMap<string, { name: string; modes: ReadonlyMap<string, string> }> | null = null
  private readonly statusCache = new Map<string, StatusEntry[]>()
  private readonly rows = new Map<string, readonly string[]>()
  private readonly masks = new Map<string, readonly string[]>()
  private readonly annotationCache = new Map<string, AnnotationEntry[]>()

  constructor(readonly engine: ViewerEngine) {}

  tree(page: string): LayerTree {
    return kept(this.trees, page, () => {
      const nodes = new Map<string, TreeNode>()
      let roots: string[] | undefined
      for (const row of this.engine.layerTree(page)) {
        if (row.guid === page) {
          roots = row.childIds?.toReversed()
          continue
        }
        const parent = row.parentIndex?.guid
        nodes.set(row.guid, treeNode(row, parent && parent !== page ? parent : null))
      }
      roots ??= [...nodes.values()].filter((node) => node.parent === null).map((node) => node.id)
      for (const { id, parent } of nodes.values()) this.parents.set(id, parent)
      return { page, nodes, roots }
    })
  }

  parentOf(id: string): string | null {
    return this.parents.get(id) ?? (this.parents.has(id) ? null : (this.node(id)?.parent ?? null))
  }

  node(id: string): Geometry | null {
    return kept(this.geometry, id, () => {
      const node = this.engine.readNode(id, { fields: ['transform', 'size', 'parentIndex'] })
      if (!node) return null
      const above = node.parentIndex?.guid
      const type = above && this.engine.readNode(above, { fields: ['type'] })?.type
      const parent = above && isLayer(type || undefined) ? above : null
      if (!this.parents.has(id)) this.parents.set(id, parent)
      return { transform: node.transform ?? IDENTITY, size: sizeOf(node), parent, type: node.type }
    })
  }

  pageBox(id: string): Box | null {
    const node = this.node(id)
    if (!node) return null
    let matrix = node.transform
    let above = this.parentOf(id)
    for (let i = 0; above !== null && i < MOST_ANCESTORS; i++) {
      const parent = this.node(above)
      if (!parent) break
      matrix = multiply(parent.transform, matrix)
      above = this.parentOf(above)
    }
    return placedBox(matrix, node.size)
  }

  unionBox(ids: readonly string[]): Box | null {
    return unionBoxes(ids.map((id) => this.pageBox(id)).filter((box) => box !== null))
  }

  /** Names by id, those of libraries too. */
  styles(): ReadonlyMap<string, string> {
    this.styleNames ??= new Map(
      readable(() => this.engine.styles(null, { includeRemote: true })).map(({ id, name }) => [id, name]),
    )
    return this.styleNames
  }

  collectionInfo() {
    this.collections ??= new Map(
      readable(() => this.engine.variableCollections({ includeRemote: true })).map(({ id, name, modes }) => [
        id,
        { name, modes: new Map(modes.map((mode) => [mode.modeId, mode.name])) },
      ]),
    )
    return this.collections
  }

  variablesOf(id: string): Record<string, BoundVariable> {
    const found: Record<string, BoundVariable> = {}
    const bound = readable(() => this.engine.boundVariables(id))
    if (!bound.length) return found
    const modes = new Map(
      readable(() => this.engine.variableModes(id)).map((each) => [each.collectionId, each.resolvedModeId]),
    )
    for (const { target, variable } of bound) {
      const info = this.engine.variable(variable)
      if (!info) continue
      const collectionId = String(info.collectionId)
      const collection = this.collectionInfo().get(collectionId)
      found[target] = {
        name: info.name,
        codeSyntax: (info.codeSyntax ?? {}) as BoundVariable['codeSyntax'],
        collection: collection?.name ?? null,
        mode: collection?.modes.get(modes.get(collectionId) ?? '') ?? null,
      }
    }
    return found
  }

  /** Designs with a status, in the order of the Layers panel. */
  statuses(page: string): StatusEntry[] {
    return kept(this.statusCache, page, () => {
      // without the tree: a page can hold more layers than anybody waits for
      const entries: StatusEntry[] = []
      const walk = (parent: string) => {
        const ids = this.childIds(parent).reverse()
        for (const node of ids.length
          ? this.engine.readNodes(ids, { fields: STATUS_FIELDS, rough: true })
          : []) {
          if (!takesStatus(node.type)) continue
          const { guid: id, name = '' } = node
          const workflow = statusIn(node.pluginData, devStatusOf(node.sectionStatusInfo?.status))
          if (workflow) entries.push({ id, name, status: statusOf(node), workflow })
          if (node.type === 'SECTION') walk(id)
        }
      }
      walk(page)
      return entries
    })
  }

  annotations(page: string): AnnotationEntry[] {
    return kept(this.annotationCache, page, () => {
      const ids = [...this.tree(page).nodes.keys()]
      const entries: AnnotationEntry[] = []
      for (let at = 0; at < ids.length; at += NODES_A_CALL)
        for (const { guid, annotations } of this.engine.readNodes(ids.slice(at, at + NODES_A_CALL), {
          fields: ['annotations'],
        })) {
          if (!annotations?.length) continue
          const node = this.engine.readNode(guid)
          if (node) entries.push({ id: guid, notes: annotationsOf({ ...node, annotations }) })
        }
      return entries
    })
  }

  assetNode(id: string): AssetNode | null {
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
        size: sizeOf(node),
        fillPaints: node.fillPaints,
        children: node.childIds ?? [],
      }
    )
  }

  /** What the code writers go by; null for a layer that isn't there. */
  inspect(id: string): InspectInput | null {
    const wraps = (node: NodeRecord) => node.stackWrap === 'WRAP'
    const node = this.engine.readNode(id)
    if (!node) return null
    const parentId = this.parentOf(id)
    const parent = parentId === null ? null : this.engine.readNode(parentId, { fields: PARENT_FIELDS })
    const styleOf = (style: EngineNodeChange['styleIdForFill']) =>
      style?.guid === undefined ? undefined : this.styles().get(style.guid)
    const row = parentId !== null && isFlow(parent?.stackMode) ? this.flowing(parentId) : []
    return {
      node,
      parentStackMode: parent?.stackMode ?? null,
      parent,
      parentInFlow: parentId !== null && this.inFlow(parentId),
      first: row[0] === id,
      after: row.length - 1 - row.indexOf(id),
      holdsRow: parentId !== null && parent?.stackMode === 'GRID' && this.holdsRow(id, parentId),
      isEmpty: isFlow(node.stackMode) && this.flowing(id).length === 0,
      mask: parentId === null || node.mask ? undefined : this.maskOf(id, parentId),
      childrenFill: wraps(node) && this.childrenFill(id),
      variables: this.variablesOf(id),
      styles: {
        fill: styleOf(node.styleIdForFill),
        stroke: styleOf(node.styleIdForStrokeFill),
        text: styleOf(node.styleIdForText),
        effect: styleOf(node.styleIdForEffect),
      },
    }
  }

  /** Whether anything is placed freely in a layer. */
  holdsPlaced(id: string): boolean {
    const node = this.engine.readNode(id, { fields: ['stackMode'], childIds: true })
    const shown = this.shownChildren(id)
    return shown.length > (isFlow(node?.stackMode) ? this.flowing(id).length : 0)
  }

  /** The layers that stand in a row, column or grid, in its order. */
  private flowing(id: string): readonly string[] {
    return kept(this.rows, id, () =>
      this.shownChildren(id).flatMap((child) => (child.stackPositioning === 'ABSOLUTE' ? [] : [child.guid])),
    )
  }

  private holdsRow(id: string, parent: string): boolean {
    const grid = this.engine.readNode(parent, { fields: ['stackMode', 'stackCounterSizing'] })
    const cells = this.engine.readNodes([...this.flowing(parent)], {
      fields: ['transform', 'size', 'stackChildAlignSelf'],
    })
    const own = cells.find(({ guid }) => guid === id)
    if (!grid || !hugs(grid, 'y') || !own) return false
    const top = (cell: NodeRecord) => cell.transform?.m12 ?? 0
    const bottom = (cell: NodeRecord) => top(cell) + sizeOf(cell).y
    const inRow = cells.filter((cell) => top(cell) < bottom(own) && bottom(cell) > top(own))
    return inRow.length > 0 && inRow.every((cell) => sizingOf(cell, grid, 'y') === 'FILL')
  }

  /** The nearest mask behind a layer, among those beside it. */
  private maskOf(id: string, parent: string): NodeRecord | undefined {
    const ids = this.childIds(parent)
    const masks = kept(this.masks, parent, () =>
      (ids.length ? this.engine.readNodes(ids, { fields: ['mask', 'visible'], rough: true }) : []).flatMap(
        ({ guid, mask, visible }) => (mask && visible !== false ? [guid] : []),
      ),
    )
    if (!masks.length) return undefined
    const at = ids.indexOf(id)
    const mask = masks.findLast((each) => ids.indexOf(each) < at)
    return (mask && this.engine.readNode(mask)) || undefined
  }

  private shownChildren(id: string) {
    const ids = this.childIds(id)
    const fields = ['visible', 'stackPositioning']
    return ids.length ? this.engine.readNodes(ids, { fields }).filter((each) => each.visible !== false) : []
  }

  private inFlow(id: string): boolean {
    const above = this.parentOf(id)
    if (above === null) return true
    const [own, around] = [id, above].map((each) =>
      this.engine.readNode(each, { fields: ['stackPositioning', 'stackMode'] }),
    )
    return isFlow(around?.stackMode) && own?.stackPositioning !== 'ABSOLUTE'
  }

  private childIds(id: string): string[] {
    return [...(this.engine.readNode(id, { fields: [], childIds: true })?.childIds ?? [])]
  }

  private childrenFill(id: string): boolean {
    const ids = this.childIds(id)
    const children = ids.length ? this.engine.readNodes(ids, { fields: ['stackChildAlignSelf'] }) : []
    return children.length > 0 && children.every((child) => child.stackChildAlignSelf === 'STRETCH')
  }
}

function kept<T>(cache: Map<string, T>, key: string, answer: () => T): T {
  if (!cache.has(key)) cache.set(key, answer())
  return cache.get(key) as T
}

/** Names only help to read the code: without them it's still right. */
function readable<T>(read: () => T[]): T[] {
  try {
    return read()
  } catch {
    return []
  }
}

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
