import { mapBlobIndices, type NodeTable, withoutDerived } from '../document/index.ts'
import { type GuidText, MODEL, type NodeChange, type SchemaModel } from '../schema/index.ts'
import { compareDocuments, type NodeChanges } from './differences.ts'
import { MergedDocument, parentKeyOf } from './merged-document.ts'
import { collectionOf, type MergeSide } from './review-chunks.ts'

export type MergeDirection = 'merge' | 'update'
/** The side that the user chose for each conflict, by the conflict's id. */
export type MergeResolutions = Readonly<Record<string, MergeSide>>

export interface MergeInput {
  /** The main file as it was when the branch was created or last updated. */
  base: NodeTable
  main: NodeTable
  branch: NodeTable
  direction: MergeDirection
  resolutions?: MergeResolutions | null
}

export interface MergeOptions {
  model?: SchemaModel
  /** Returns the version number of a published library component, to find out which of two versions is newer. */
  libraryVersion?(libraryKey: string, assetKey: string, versionHash: string): number | null | undefined
}

/**
 * Kinds of conflicts. `removed`: one file removed what the other changed. `type`: one file changed a layer's type.
 * `place`: both moved the layer. `field` and `item`: both changed the same value differently.
 */
export type ConflictKind = 'removed' | 'type' | 'place' | 'field' | 'item'

export interface MergeConflict {
  /**
   * Identifies the conflict. The id is the same each time the same documents are merged, so that the user's choice can
   * be found again.
   */
  id: string
  kind: ConflictKind
  guid: GuidText
  field: string | null
  itemKey: string | null
  base: unknown
  main: unknown
  branch: unknown
  removedOn: MergeSide | null
  /** Index of the chunk that contains the conflict. */
  chunk: number
}

/** `target` is the file that receives the result, and `source` the one whose changes it receives. */
export type MergeRole = 'target' | 'source'
export const oppositeRole = (role: MergeRole): MergeRole => (role === 'target' ? 'source' : 'target')

interface ConflictDetails {
  kind: ConflictKind
  guid: GuidText
  field?: string
  itemKey?: string
  base: unknown
  target: unknown
  source: unknown
  removedOn?: MergeRole
}

/** State of a merge: the documents, their changes, and the decisions made so far. */
export class MergeState {
  readonly model: SchemaModel
  readonly base: NodeTable
  readonly tables: Record<MergeRole, NodeTable>
  readonly sides: Record<MergeRole, MergeSide>
  readonly changes: Record<MergeRole, Map<GuidText, NodeChanges>>
  readonly merged: MergedDocument
  readonly conflicts = new Map<string, MergeConflict>()
  readonly unresolved: string[] = []
  /** Nodes of library components that were taken completely from one file. They aren't merged any further. */
  readonly finishedNodes = new Set<GuidText>()
  /**
   * New nodes that aren't added to the merged document, because the layer in which they were created was removed or
   * taken from the other file.
   */
  readonly omittedNodes = new Set<GuidText>()
  /** Nodes whose position is taken from the given file, because their former parent was restored or removed. */
  readonly places = new Map<GuidText, MergeRole>()
  /** Nodes whose position was taken from the source file. */
  readonly nodesMovedBySource = new Set<GuidText>()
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
      target: compareDocuments(base, this.tables.target, { model }).deltas,
      source: compareDocuments(base, this.tables.source, { model }).deltas,
    }
    this.merged = new MergedDocument(this.tables.target)
  }

  /** Returns a record from one of the documents for use in the merged one. References to its blobs are adapted. */
  importRecord(table: NodeTable, key: GuidText): NodeChange | undefined {
    const record = table.nodes.get(key)
    if (!record || table === this.tables.target) return record && withoutDerived(record)
    let known = this.imports.get(table)
    if (!known) this.imports.set(table, (known = new Map()))
    let own = known.get(key)
    if (!own) {
      own = mapBlobIndices(this.model, withoutDerived(record), (index) =>
        this.merged.addBlob(table.blob(index) ?? new Uint8Array()),
      )
      known.set(key, own)
    }
    return own
  }

  /** Reports a conflict. Returns the side that the user chose, or null if it isn't decided yet. */
  recordAndResolveConflict({
    kind,
    guid,
    field,
    itemKey,
    base,
    target,
    source,
    removedOn,
  }: ConflictDetails): MergeRole | null {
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

  /** Restores a removed node, together with its removed ancestors. */
  restoreWithAncestors(key: GuidText, table: NodeTable) {
    const { merged } = this
    const bringBack = (missing: GuidText): boolean => {
      const record = this.importRecord(table, missing) ?? this.importRecord(this.tables.source, missing)
      if (record) merged.set(missing, record)
      return record !== undefined
    }
    if (!bringBack(key)) return
    const seen = new Set([key])
    for (
      let at = parentKeyOf(merged.get(key));
      at !== undefined && !seen.has(at);
      at = parentKeyOf(merged.get(at))
    ) {
      seen.add(at)
      if (merged.has(at) || !bringBack(at)) break
    }
    const node = merged.get(key)!
    const collection = node.type === 'VARIABLE' ? collectionOf(node) : undefined
    if (collection !== undefined && !merged.has(collection)) bringBack(collection)
  }
}
