import type { Engine, LayerChanges, NodeRecord } from '../../../../engine/index.ts'
import {
  isAutoLayoutMode,
  isComponentSet,
  isGroup,
  isIdInsideInstance,
  isRectangle,
} from '../../../shared/document/layer-kinds.ts'

/**
 * A row of the layers list. The name and other details of its layer are read when the row is drawn, because a page can
 * have many thousands of layers.
 */
export interface LayerRow {
  id: string
  parent: string | null
  type: string
  /** Ids of the child layers, from back to front. */
  children: string[]
  /** Whether the layer is a group. Some groups are stored as frames. */
  group: boolean
  /** Whether the layer is a component set. */
  stateGroup?: true
  /** Whether the layer is inside an instance. */
  derived?: true
  /** Whether the layer is a slot, which accepts other layers. */
  slotHost?: true
  /** Whether the layer is a row or column of auto layout. Its children are listed in reading order. */
  flow?: true
}

export interface LayerDetails {
  name: string
  visible: boolean
  locked: boolean
  stackMode?: NodeRecord['stackMode']
  stackWrap?: NodeRecord['stackWrap']
  booleanOperation?: NodeRecord['booleanOperation']
  mask?: true
  slot?: true
  absolute?: true
  media?: 'IMAGE' | 'VIDEO'
  /** The layer's width divided by its height. Only for shapes whose icon shows their proportions. */
  aspect?: number
}

export interface LayerTree {
  page: string
  /** A number that changes whenever layers are added, removed, moved or reordered. */
  structure: number
  /** All rows by id. The page has a row, too, whose children are the top-level layers. */
  nodes: LayerRows
  details: RowDetails
}

/** The fields that influence how a row looks. */
const DETAIL_FIELDS = [
  'name',
  'visible',
  'locked',
  'stackMode',
  'stackWrap',
  'booleanOperation',
  'mask',
  'isSlot',
  'stackPositioning',
  'fillPaints',
  'size',
] as const satisfies readonly (keyof NodeRecord)[]

const UNKNOWN_DETAILS: LayerDetails = { name: '', visible: true, locked: false }

export function toLayerDetails(node: NodeRecord | undefined): LayerDetails {
  if (!node) return UNKNOWN_DETAILS
  const media = node.fillPaints?.find(
    (paint) => paint.visible !== false && (paint.type === 'IMAGE' || paint.type === 'VIDEO'),
  )?.type as 'IMAGE' | 'VIDEO' | undefined
  const { size } = node
  return {
    name: node.name ?? '',
    visible: node.visible !== false,
    locked: node.locked === true,
    ...(node.stackMode ? { stackMode: node.stackMode } : {}),
    ...(node.stackWrap ? { stackWrap: node.stackWrap } : {}),
    ...(node.booleanOperation ? { booleanOperation: node.booleanOperation } : {}),
    ...(node.mask ? { mask: true } : {}),
    ...(node.isSlot ? { slot: true } : {}),
    ...(node.stackPositioning === 'ABSOLUTE' ? { absolute: true } : {}),
    ...(media ? { media } : {}),
    // the icons of these shapes have the same proportions as the layer
    ...(isRectangle(node.type) || node.type === 'ELLIPSE'
      ? { aspect: size && size.x > 0 && size.y > 0 ? size.x / size.y : 0 }
      : {}),
  }
}

/** Caches the names, locks and other details of rows. They are read from the engine for several rows at once. */
export class RowDetails {
  /**
   * Counts calls to the engine, the rows that they read, and calls that read only names. Tests use this to check that
   * rows are read together.
   */
  readonly reads = { calls: 0, rows: 0, names: 0 }
  readonly #known = new Map<string, LayerDetails>()
  /** Names that were read without the other details, to measure how wide the list has to be. */
  readonly #names = new Map<string, string>()

  constructor(private readonly engine: Pick<Engine, 'readNodes' | 'destroyed'>) {}

  get size(): number {
    return this.#known.size
  }

  has(id: string): boolean {
    return this.#known.has(id)
  }

  /** Whether the icon of a row shows the proportions of its layer. False if the row hasn't been read. */
  showsSize(id: string): boolean {
    return this.#known.get(id)?.aspect !== undefined
  }

  of(id: string): LayerDetails {
    if (!this.#known.has(id)) this.prefetch([id])
    return this.#known.get(id) ?? UNKNOWN_DETAILS
  }

  /** Reads the details of all given rows that aren't cached yet in one call. Returns how many rows were read. */
  prefetch(ids: readonly string[]): number {
    const unknown = ids.filter((id) => !this.#known.has(id))
    if (unknown.length === 0 || this.engine.destroyed) return 0
    this.reads.calls++
    this.reads.rows += unknown.length
    for (const row of this.engine.readNodes(unknown, { fields: [...DETAIL_FIELDS], rough: true })) {
      this.#known.set(row.guid, toLayerDetails(row))
    }
    for (const id of unknown) if (!this.#known.has(id)) this.#known.set(id, UNKNOWN_DETAILS)
    return unknown.length
  }

  /**
   * Returns the names of layers without reading their other details. At most `maxReads` names are read in one call.
   * Names that weren't read are null.
   */
  names(ids: readonly string[], maxReads = Number.POSITIVE_INFINITY): (string | null)[] {
    const unknown: string[] = []
    for (const id of ids) {
      if (unknown.length >= maxReads) break
      if (!this.#known.has(id) && !this.#names.has(id)) unknown.push(id)
    }
    if (unknown.length > 0 && !this.engine.destroyed) {
      this.reads.names++
      for (const id of unknown) this.#names.set(id, '')
      for (const row of this.engine.readNodes(unknown, { fields: ['name'], rough: true }))
        this.#names.set(row.guid, row.name ?? '')
    }
    return ids.map((id) => this.#known.get(id)?.name ?? this.#names.get(id) ?? null)
  }

  /**
   * Removes a layer from the cache after it has changed or was deleted. Its details are read again when its row is
   * shown.
   */
  invalidate(id: string): void {
    this.#known.delete(id)
    this.#names.delete(id)
  }
}

let structureCount = 0

type TreeEngine = Pick<Engine, 'layerRows' | 'readNodes' | 'destroyed'>

/** Creates the tree of a page. Its rows are read later, when they are needed. */
export const createLayerTree = (engine: TreeEngine, pageId: string): LayerTree => ({
  page: pageId,
  structure: ++structureCount,
  nodes: new LayerRows(engine, pageId),
  details: new RowDetails(engine),
})

/**
 * The rows of one page. Each row is read when it is first needed: most are inside closed containers and are never
 * shown.
 */
class LayerRows {
  readonly #known = new Map<string, LayerRow>()

  constructor(
    private readonly engine: TreeEngine,
    private readonly page: string,
  ) {}

  get(id: string): LayerRow | undefined {
    if (!this.#known.has(id)) this.prefetch([id])
    return this.#known.get(id)
  }

  /** Reads all given rows that aren't cached yet in one call. */
  prefetch(ids: readonly string[]): void {
    const unknown = ids.filter((id) => !this.#known.has(id))
    if (unknown.length === 0 || this.engine.destroyed) return
    for (const node of this.engine.layerRows(this.page, unknown).nodes)
      this.#known.set(node.guid, toLayerRow(node))
  }

  /**
   * Replaces a cached row after its layer has changed. Returns true if the new row differs from the old one. Rows that
   * aren't cached are ignored.
   */
  update(row: LayerRow): boolean {
    const known = this.#known.get(row.id)
    if (!known || isSameRow(known, row)) return false
    this.#known.set(row.id, row)
    return true
  }

  delete(id: string): void {
    this.#known.delete(id)
  }
}

function toLayerRow(node: NodeRecord): LayerRow {
  const { guid, type } = node
  return {
    id: guid,
    parent: node.parentIndex?.guid || null,
    type,
    children: node.childIds ?? [],
    group: isGroup(node),
    ...(isComponentSet(node) ? { stateGroup: true } : {}),
    ...(node.derived || isIdInsideInstance(guid) ? { derived: true } : {}),
    ...(node.slotHost ? { slotHost: true } : {}),
    ...(isAutoLayoutMode(node.stackMode) ? { flow: true } : {}),
  }
}

const isSameRow = (a: LayerRow, b: LayerRow) =>
  a.parent === b.parent &&
  a.type === b.type &&
  a.group === b.group &&
  a.stateGroup === b.stateGroup &&
  a.slotHost === b.slotHost &&
  a.flow === b.flow &&
  a.children.length === b.children.length &&
  a.children.every((id, i) => id === b.children[i])

/**
 * Applies the engine's changes to a tree. Returns a new object, so that components that show the tree are rendered
 * again. The map of rows is reused, because copying it would take longer than everything else on a page with many
 * layers.
 */
export function applyLayerChanges(tree: LayerTree, { nodes: changed, removed }: LayerChanges): LayerTree {
  const { nodes } = tree
  // most changes affect only names or locks, and then `structure` stays the same
  let same = removed.length === 0
  for (const id of removed) {
    tree.details.invalidate(id)
    nodes.delete(id)
  }
  for (const row of changed.map(toLayerRow)) {
    tree.details.invalidate(row.id)
    if (nodes.update(row)) same = false
  }
  return same ? { ...tree } : { ...tree, structure: ++structureCount }
}
