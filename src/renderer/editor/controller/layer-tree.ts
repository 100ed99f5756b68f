import type { Engine, LayerChanges, NodeRecord } from '../../../../engine/index.ts'
import { isComponentSet, isFlow, isGroup, isInner, isRectangle } from '../../../shared/document/kinds.ts'

/** A layer as the lists show it. Its details are read when the row is drawn: pages hold many layers. */
export interface LayerRow {
  id: string
  parent: string | null
  type: string
  /** In document order, back to front. */
  children: string[]
  /** A group, or a frame that is one. */
  group: boolean
  /** A component set. */
  stateGroup?: true
  /** Inside an instance. */
  derived?: true
  /** Stands for a slot. */
  slotHost?: true
  /** A row or column: it lists its children in reading order. */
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
  /** Width by height. */
  aspect?: number
}

export interface LayerTree {
  page: string
  /** Another number when layers came, went, moved or are listed in another order. */
  structure: number
  /** The page's own row too: its children are the top layers. */
  nodes: LayerRows
  details: RowDetails
}

/** Changes of these make a row look different. */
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

const UNKNOWN: LayerDetails = { name: '', visible: true, locked: false }

export function detailsOf(row: NodeRecord | undefined): LayerDetails {
  if (!row) return UNKNOWN
  const media = row.fillPaints?.find(
    (paint) => paint.visible !== false && (paint.type === 'IMAGE' || paint.type === 'VIDEO'),
  )?.type as 'IMAGE' | 'VIDEO' | undefined
  const { size } = row
  return {
    name: row.name ?? '',
    visible: row.visible !== false,
    locked: row.locked === true,
    ...(row.stackMode ? { stackMode: row.stackMode } : {}),
    ...(row.stackWrap ? { stackWrap: row.stackWrap } : {}),
    ...(row.booleanOperation ? { booleanOperation: row.booleanOperation } : {}),
    ...(row.mask ? { mask: true } : {}),
    ...(row.isSlot ? { slot: true } : {}),
    ...(row.stackPositioning === 'ABSOLUTE' ? { absolute: true } : {}),
    ...(media ? { media } : {}),
    // rows of these show them as they are, in place of an icon
    ...(isRectangle(row.type) || row.type === 'ELLIPSE'
      ? { aspect: size && size.x > 0 && size.y > 0 ? size.x / size.y : 0 }
      : {}),
  }
}

/** Names, locks and the like of the rows that were shown, read a window of rows at a time. */
export class RowDetails {
  /** Reads of the engine and the rows they asked for. */
  readonly reads = { calls: 0, rows: 0, names: 0 }
  readonly #known = new Map<string, LayerDetails>()
  /** Read for measuring alone. */
  readonly #names = new Map<string, string>()

  constructor(private readonly engine: Pick<Engine, 'readNodes' | 'destroyed'>) {}

  get size(): number {
    return this.#known.size
  }

  has(id: string): boolean {
    return this.#known.has(id)
  }

  /** Whether a row that was read looks different at another size of its layer. */
  showsSize(id: string): boolean {
    return this.#known.get(id)?.aspect !== undefined
  }

  of(id: string): LayerDetails {
    if (!this.#known.has(id)) this.prefetch([id])
    return this.#known.get(id) ?? UNKNOWN
  }

  /** Reads what isn't known yet in one call; how many that was. */
  prefetch(ids: readonly string[]): number {
    const unknown = ids.filter((id) => !this.#known.has(id))
    if (unknown.length === 0 || this.engine.destroyed) return 0
    this.reads.calls++
    this.reads.rows += unknown.length
    for (const row of this.engine.readNodes(unknown, { fields: [...DETAIL_FIELDS], rough: true })) {
      this.#known.set(row.guid, detailsOf(row))
    }
    for (const id of unknown) if (!this.#known.has(id)) this.#known.set(id, UNKNOWN)
    return unknown.length
  }

  /** Names without the other details, at most `limit` of them read now; null for those left for later. */
  names(ids: readonly string[], limit = Number.POSITIVE_INFINITY): (string | null)[] {
    const unknown: string[] = []
    for (const id of ids) {
      if (unknown.length >= limit) break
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

  /** The layer changed or left: it is read anew when shown again. */
  invalidate(id: string): void {
    this.#known.delete(id)
    this.#names.delete(id)
  }
}

let structures = 0

type TreeEngine = Pick<Engine, 'layerRows' | 'readNodes' | 'destroyed'>

/** A page's tree with nothing read yet. */
export const treeOf = (engine: TreeEngine, page: string): LayerTree => ({
  page,
  structure: ++structures,
  nodes: new LayerRows(engine, page),
  details: new RowDetails(engine),
})

/** The rows of one page, read when they are first asked for: most lie in closed containers and never are. */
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

  /** Reads what isn't known yet in one call. */
  prefetch(ids: readonly string[]): void {
    const unknown = ids.filter((id) => !this.#known.has(id))
    if (unknown.length === 0 || this.engine.destroyed) return
    for (const node of this.engine.layerRows(this.page, unknown).nodes)
      this.#known.set(node.guid, rowOf(node))
  }

  /** Takes a row that changed; answers whether one that somebody had read is different now. */
  update(row: LayerRow): boolean {
    const known = this.#known.get(row.id)
    if (!known || sameRow(known, row)) return false
    this.#known.set(row.id, row)
    return true
  }

  delete(id: string): void {
    this.#known.delete(id)
  }
}

function rowOf(node: NodeRecord): LayerRow {
  const { guid, type } = node
  return {
    id: guid,
    parent: node.parentIndex?.guid || null,
    type,
    children: node.childIds ?? [],
    group: isGroup(node),
    ...(isComponentSet(node) ? { stateGroup: true } : {}),
    ...(node.derived || isInner(guid) ? { derived: true } : {}),
    ...(node.slotHost ? { slotHost: true } : {}),
    ...(isFlow(node.stackMode) ? { flow: true } : {}),
  }
}

const sameRow = (a: LayerRow, b: LayerRow) =>
  a.parent === b.parent &&
  a.type === b.type &&
  a.group === b.group &&
  a.stateGroup === b.stateGroup &&
  a.slotHost === b.slotHost &&
  a.flow === b.flow &&
  a.children.length === b.children.length &&
  a.children.every((id, i) => id === b.children[i])

/**
 * The tree with an engine's changes: a new object, so that whoever shows it draws again, over the same map of
 * rows. Copying the map would cost more than everything else when a page holds many layers.
 */
export function patchTree(tree: LayerTree, { nodes: changed, removed }: LayerChanges): LayerTree {
  const { nodes } = tree
  // names and locks change far more often than the structure
  let same = removed.length === 0
  for (const id of removed) {
    tree.details.invalidate(id)
    nodes.delete(id)
  }
  for (const row of changed.map(rowOf)) {
    tree.details.invalidate(row.id)
    if (nodes.update(row)) same = false
  }
  return same ? { ...tree } : { ...tree, structure: ++structures }
}
