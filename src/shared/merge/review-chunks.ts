import type { NodeTable } from '../document/index.ts'
import { type GuidText, guidKey, type NodeChange } from '../schema/index.ts'
import { parentKeyOf } from './merged-document.ts'

/** The file that a change or a value comes from. */
export type MergeSide = 'main' | 'branch'

/** Maximum number of changes that a chunk lists. Further ones are only counted. */
export const MAX_CHUNK_DETAILS = 100

export interface ChangeDetail {
  guid: GuidText
  name: string
  type: string
  phase: 'created' | 'removed' | 'updated'
  fields: { field: string; change: 'added' | 'removed' | 'changed' }[]
}

/**
 * All changes that a review shows under one heading, such as a frame on a page, a page or a collection of variables.
 */
export interface MergeChunk {
  /** Index in the list of chunks. It is -1 until the list is sorted. */
  index: number
  displayNode: GuidText
  displayName: string
  displayType: string
  /** Null if the node itself was neither created nor removed. */
  phase: 'created' | 'removed' | null
  /** Id of the page that contains the node, or "" if there is none. */
  canvasId: string
  canvasName: string
  canvasIsInternal: boolean
  nodeChanges: { guid: GuidText; phase: ChangeDetail['phase'] }[]
  /** Indices of the chunks on which this one depends, because its changes refer to nodes in them. */
  chunksAffectingThisChunk: number[]
  /** The node's ancestors, starting with its parent. */
  parentHierarchyGuids: GuidText[]
  changedOn: MergeSide[]
  conflicts: string[]
  details?: ChangeDetail[]
  /** Whether the node is a local copy of a library component that was updated to another version. */
  libraryUpdate?: true
}

const MAX_ANCESTORS = 10_000

/**
 * Returns the node under which a review shows a change: the top-level frame, the collection of a variable, or the
 * library component.
 */
export function displayNodeKeyOf(table: NodeTable, key: GuidText): GuidText {
  const start = table.nodes.get(key)
  if (!start || start.type === 'DOCUMENT' || start.type === 'CANVAS') return key
  const collection = start.type === 'VARIABLE' ? collectionOf(start) : undefined
  if (collection !== undefined && table.nodes.has(collection)) return collection
  let at = key
  let copy: GuidText | undefined
  for (let step = 0; step < MAX_ANCESTORS; step++) {
    const node = table.nodes.get(at)!
    if (node.sourceLibraryKey) copy = at
    const parent = parentKeyOf(node)
    const above = parent === undefined ? undefined : table.nodes.get(parent)
    if (!above || parent === key || above.type === 'CANVAS' || above.type === 'DOCUMENT') break
    at = parent!
  }
  return copy ?? at
}

export const collectionOf = ({ variableSetID }: NodeChange): GuidText | undefined =>
  variableSetID?.guid && guidKey(variableSetID.guid)

type SortKey = [group: number, page: string, position: string, display: GuidText]

/** Creates the chunks of a merge and sorts them in the order of the pages. */
export class ChunkCollector {
  readonly byDisplay = new Map<GuidText, MergeChunk>()
  readonly late: MergeChunk[] = []
  list: MergeChunk[] = []
  frozen = false

  /** A chunk's name and position come from the first of the `tables` that contains its node. */
  constructor(
    readonly tables: readonly NodeTable[],
    readonly phaseOf: (display: GuidText) => MergeChunk['phase'],
  ) {}

  has(display: GuidText): boolean {
    return this.byDisplay.has(display)
  }

  get(display: GuidText): MergeChunk | undefined {
    return this.byDisplay.get(display)
  }

  findTableContaining(key: GuidText): NodeTable | undefined {
    const { tables } = this
    // prefer a document in which the component isn't deleted yet, where users last saw it
    const seen = tables.find(({ nodes }) => nodes.has(key) && !nodes.get(key)!.isSoftDeleted)
    return seen ?? tables.find(({ nodes }) => nodes.has(key))
  }

  getOrCreateChunk(displayKey: GuidText): MergeChunk {
    const known = this.byDisplay.get(displayKey)
    if (known) return known
    const table = this.findTableContaining(displayKey)
    const node = table?.nodes.get(displayKey)
    const ancestors = table ? ancestorKeysOf(table, displayKey) : []
    const canvasId = [displayKey, ...ancestors].find((key) => table?.nodes.get(key)?.type === 'CANVAS')
    const canvas = canvasId === undefined ? undefined : table!.nodes.get(canvasId)
    const chunk: MergeChunk = {
      index: -1,
      displayNode: displayKey,
      displayName: node?.name ?? '',
      displayType: node?.type ?? '',
      phase: this.phaseOf(displayKey),
      canvasId: canvasId ?? '',
      canvasName: canvas?.name ?? '',
      canvasIsInternal: canvas?.internalOnly === true,
      nodeChanges: [],
      chunksAffectingThisChunk: [],
      parentHierarchyGuids: ancestors,
      changedOn: [],
      conflicts: [],
    }
    this.byDisplay.set(displayKey, chunk)
    if (this.frozen) {
      chunk.index = this.list.push(chunk) - 1
      this.late.push(chunk)
    }
    return chunk
  }

  markChanged(display: GuidText, side: MergeSide) {
    const { changedOn } = this.getOrCreateChunk(display)
    if (!changedOn.includes(side)) changedOn.push(side)
  }

  /** Sorts and numbers the chunks. Chunks that are created later are added at the end. */
  finalizeChunks(): MergeChunk[] {
    if (this.frozen) return this.list
    const sorted = [...this.byDisplay.values()].map((chunk) => ({ chunk, key: this.sortKeyOf(chunk) }))
    sorted.sort((a, b) => compareSortKeys(a.key, b.key))
    this.list = sorted.map(({ chunk }) => chunk)
    for (const [index, chunk] of this.list.entries()) chunk.index = index
    this.frozen = true
    return this.list
  }

  private sortKeyOf({ displayNode, displayType, canvasId }: MergeChunk): SortKey {
    if (displayType === 'DOCUMENT') return [0, '', '', displayNode]
    const nodes = this.findTableContaining(displayNode)?.nodes
    const position = (key: GuidText) => nodes?.get(key)?.parentIndex?.position ?? ''
    const page = canvasId ? position(canvasId as GuidText) : ''
    return [1, page, displayNode === canvasId ? '' : position(displayNode), displayNode]
  }
}

function compareSortKeys(a: SortKey, b: SortKey): number {
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return a[i] < b[i] ? -1 : 1
  return 0
}

function ancestorKeysOf(table: NodeTable, key: GuidText): GuidText[] {
  const found = new Set<GuidText>()
  for (let at = parentKeyOf(table.nodes.get(key)); at !== undefined; at = parentKeyOf(table.nodes.get(at))) {
    if (found.has(at) || at === key || !table.nodes.has(at)) break
    found.add(at)
  }
  return [...found]
}
