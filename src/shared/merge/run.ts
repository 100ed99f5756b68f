import { type NodeTable, rebaseBlobIndices, withoutDerived } from '../document/index.ts'
import { type GuidText, MODEL, type NodeChange, type SchemaModel } from '../schema/index.ts'
import { collectionOf, type MergeSide } from './chunks.ts'
import { diff, type NodeDelta } from './differences.ts'
import { MergedTable, parentOf } from './merged-table.ts'

export type MergeDirection = 'merge' | 'update'
/** The side that a person picked for each conflict. */
export type MergeResolutions = Readonly<Record<string, MergeSide>>

export interface MergeInput {
  /** the main file when the branch was made or last updated */
  base: NodeTable
  main: NodeTable
  branch: NodeTable
  direction: MergeDirection
  resolutions?: MergeResolutions | null
}

export interface MergeOptions {
  model?: SchemaModel
  /** The number under which a library published a copy. */
  libraryVersion?(libraryKey: string, assetKey: string, versionHash: string): number | null | undefined
}

/**
 * "removed": one side removed what the other worked on; "type": one side made another kind of layer of it; "place": both
 * put it elsewhere; "field" and "item": both gave it another value.
 */
export type ConflictKind = 'removed' | 'type' | 'place' | 'field' | 'item'

export interface MergeConflict {
  /** the same each time the same documents are merged */
  id: string
  kind: ConflictKind
  guid: GuidText
  field: string | null
  itemKey: string | null
  base: unknown
  main: unknown
  branch: unknown
  removedOn: MergeSide | null
  /** index of its chunk */
  chunk: number
}

/** The file that receives the result, or the one whose changes it receives. */
export type Role = 'target' | 'source'
export const otherRole = (role: Role): Role => (role === 'target' ? 'source' : 'target')

interface Disagreement {
  kind: ConflictKind
  guid: GuidText
  field?: string
  itemKey?: string
  base: unknown
  target: unknown
  source: unknown
  removedOn?: Role
}

/** One merge: its documents, what happened in them, and what was decided so far. */
export class Run {
  readonly model: SchemaModel
  readonly base: NodeTable
  readonly tables: Record<Role, NodeTable>
  readonly sides: Record<Role, MergeSide>
  readonly changes: Record<Role, Map<GuidText, NodeDelta>>
  readonly merged: MergedTable
  readonly conflicts = new Map<string, MergeConflict>()
  readonly unresolved: string[] = []
  /** nodes of library copies that were taken whole */
  readonly settled = new Set<GuidText>()
  /** new nodes that stay away, since what they lie in does */
  readonly heldBack = new Set<GuidText>()
  /** nodes whose place follows from what happens to the layer around them */
  readonly places = new Map<GuidText, Role>()
  /** nodes that lie where the source has them */
  readonly moved = new Set<GuidText>()
  private readonly imports = new Map<NodeTable, Map<GuidText, NodeChange>>()

  constructor(
    private readonly input: MergeInput,
    readonly options: MergeOptions,
  ) {
    const { base, main, branch, direction } = input
    const intoMain = direction === 'merge'
    this.model = options.model ?? MODEL
    this.base = base
    this.tables = intoMain ? { target: main, source: branch } : { target: branch, source: main }
    this.sides = intoMain ? { target: 'main', source: 'branch' } : { target: 'branch', source: 'main' }
    const { model } = this
    this.changes = {
      target: diff(base, this.tables.target, { model }).deltas,
      source: diff(base, this.tables.source, { model }).deltas,
    }
    this.merged = new MergedTable(this.tables.target)
  }

  /** A record of any of the documents as the merged one can hold it. */
  import(table: NodeTable, key: GuidText): NodeChange | undefined {
    const record = table.nodes.get(key)
    if (!record || table === this.tables.target) return record && withoutDerived(record)
    let known = this.imports.get(table)
    if (!known) this.imports.set(table, (known = new Map()))
    let own = known.get(key)
    if (!own) {
      own = rebaseBlobIndices(this.model, withoutDerived(record), (index) =>
        this.merged.addBlob(table.blob(index) ?? new Uint8Array()),
      )
      known.set(key, own)
    }
    return own
  }

  /** Notes that the sides want different things. Answers whose was picked, null as long as nobody chose. */
  disagree({ kind, guid, field, itemKey, base, target, source, removedOn }: Disagreement): Role | null {
    const id = [kind, guid, field, itemKey].filter((part) => part !== undefined).join(':')
    const { resolutions } = this.input
    const side = resolutions && Object.hasOwn(resolutions, id) ? resolutions[id] : null
    if (!this.conflicts.has(id)) {
      const intoMain = this.sides.target === 'main'
      this.conflicts.set(id, {
        id,
        kind,
        guid,
        field: field ?? null,
        itemKey: itemKey ?? null,
        base,
        main: intoMain ? target : source,
        branch: intoMain ? source : target,
        removedOn: removedOn ? this.sides[removedOn] : null,
        chunk: -1,
      })
      if (!side) this.unresolved.push(id)
    }
    if (!side) return null
    return side === this.sides.target ? 'target' : 'source'
  }

  /** Puts a removed node back, with all it lies in. */
  restore(key: GuidText, from: NodeTable) {
    const { merged } = this
    const bringBack = (missing: GuidText): boolean => {
      const record = this.import(from, missing) ?? this.import(this.tables.source, missing)
      if (record) merged.set(missing, record)
      return record !== undefined
    }
    if (!bringBack(key)) return
    const seen = new Set([key])
    for (
      let at = parentOf(merged.get(key));
      at !== undefined && !seen.has(at);
      at = parentOf(merged.get(at))
    ) {
      seen.add(at)
      if (merged.has(at) || !bringBack(at)) break
    }
    const node = merged.get(key)!
    const collection = node.type === 'VARIABLE' ? collectionOf(node) : undefined
    if (collection !== undefined && !merged.has(collection)) bringBack(collection)
  }
}
