import type { NodeTable } from '../document/index.ts'
import type { GuidText, NodeChange } from '../schema/index.ts'
import { isIntentionalChange } from './intentional-changes.ts'
import { MISSING_VALUE } from './keyed-fields.ts'
import { type MergeRole, type MergeState, oppositeRole } from './merge-state.ts'
import { groupByParent, parentKeyOf } from './merged-document.ts'
import { findNewReferences } from './node-references.ts'
import { collectionOf } from './review-chunks.ts'

/**
 * Returns the node to which another node belongs: the collection for a variable, and the parent for all other nodes.
 * Both are removed and restored together.
 */
export function removalParentOf(table: NodeTable, record: NodeChange | undefined): GuidText | undefined {
  const collection = record?.type === 'VARIABLE' ? collectionOf(record) : undefined
  return collection !== undefined && table.nodes.has(collection) ? collection : parentKeyOf(record)
}

/**
 * Handles nodes that one file removed and the other still has. If the other file changed them, this is a conflict, and
 * they stay until a user decides. A frame and all its layers are a single conflict, so they are kept or removed
 * together.
 */
export function mergeRemovals(state: MergeState, remover: MergeRole) {
  const keeper = oppositeRole(remover)
  const held = state.tables[keeper]
  const gone = new Set<GuidText>()
  for (const { key, phase } of state.changes[remover].values())
    if (phase === 'removed' && held.nodes.has(key) && !state.finishedNodes.has(key)) gone.add(key)
  if (gone.size === 0) return

  const { touched, needed } = findChangesToRemovedNodes(state, keeper, gone)
  const kept = new Set<GuidText>()
  if (touched.size + needed.size > 0) {
    const children = groupByParent(held.nodes, (_, record) => removalParentOf(held, record))
    const regions = new RemovedSubtrees(state, remover, gone, children)
    const tops = new Set([...touched].map((key) => outermostRemovedAncestor(state, remover, gone, key)))
    for (const top of tops) {
      const stays = resolveRemovalConflict(state, remover, top) !== remover
      for (const key of stays ? regions.restoreSubtree(top) : regions.removeSubtree(top))
        if (stays) kept.add(key)
    }
    for (const key of needed)
      if (!kept.has(key) && !regions.givenUp.has(key))
        for (const each of regions.restoreSubtree(key)) kept.add(each)
  }

  if (remover === 'source') {
    for (const key of gone) if (!kept.has(key)) state.merged.delete(key)
    for (const key of state.omittedNodes) state.merged.delete(key)
  }
  for (const key of kept) {
    if (remover === 'target') state.nodesMovedBySource.add(key)
    const above = parentKeyOf(held.nodes.get(key))
    const isWhole = state.merged.has(key) && (above === undefined || state.merged.has(above))
    if (!isWhole) state.restoreWithAncestors(key, held)
  }
}

/**
 * Returns the removed nodes that the other file changed (`touched`), and the removed nodes to which it has added
 * references (`needed`).
 */
function findChangesToRemovedNodes(
  state: MergeState,
  keeper: MergeRole,
  removedNodes: ReadonlySet<GuidText>,
) {
  const held = state.tables[keeper]
  const touched = new Set<GuidText>()
  const needed = new Set<GuidText>()
  for (const delta of state.changes[keeper].values()) {
    const { key } = delta
    const [old, now] = [state.base.nodes.get(key), held.nodes.get(key)]
    if (!now || state.finishedNodes.has(key)) continue
    if (removedNodes.has(key)) {
      if (isIntentionalChange(held, delta)) touched.add(key)
    } else {
      const holder = removalParentOf(held, now)
      if (holder !== undefined && removedNodes.has(holder) && holder !== removalParentOf(state.base, old))
        touched.add(holder)
    }
    for (const ref of findNewReferences(state.model, delta, old, now))
      if (removedNodes.has(ref)) needed.add(ref)
  }
  return { touched, needed }
}

/** Returns the outermost removed ancestor of a node, or the node itself. */
function outermostRemovedAncestor(
  state: MergeState,
  remover: MergeRole,
  removedNodes: ReadonlySet<GuidText>,
  key: GuidText,
): GuidText {
  const [held, left] = [state.tables[oppositeRole(remover)], state.tables[remover]]
  const seen = new Set<GuidText>()
  let top = key
  for (let at: GuidText | undefined = key; at !== undefined && !left.nodes.has(at) && !seen.has(at); ) {
    seen.add(at)
    if (removedNodes.has(at)) top = at
    at = removalParentOf(held, held.nodes.get(at))
  }
  return top
}

/** Reports a conflict about a removed node. Returns the side that the user has chosen, or null. */
export function resolveRemovalConflict(
  state: MergeState,
  remover: MergeRole,
  topNodeKey: GuidText,
): MergeRole | null {
  const valueOn = (role: MergeRole) =>
    role === remover ? MISSING_VALUE : state.importRecord(state.tables[role], topNodeKey)
  return state.recordAndResolveConflict({
    kind: 'removed',
    guid: topNodeKey,
    base: state.importRecord(state.base, topNodeKey),
    target: valueOn('target'),
    source: valueOn('source'),
    removedOn: remover,
  })
}

/** Restores or removes layers that only one file has removed, together with all their descendants. */
class RemovedSubtrees {
  readonly givenUp = new Set<GuidText>()

  constructor(
    private readonly run: MergeState,
    private readonly remover: MergeRole,
    private readonly gone: ReadonlySet<GuidText>,
    private readonly children: ReadonlyMap<GuidText, ReadonlySet<GuidText>>,
  ) {}

  /**
   * Restores a removed layer with its descendants, and returns them. If it was a group that had been dissolved, its
   * former layers are moved back into it.
   */
  restoreSubtree(top: GuidText): GuidText[] {
    return this.collectSubtree(top, (key) => {
      if (this.isInRemover(key) && this.wasMovedOutOfGroup(key))
        this.run.places.set(key, oppositeRole(this.remover))
      return !this.isInRemover(key)
    })
  }

  /**
   * Removes a layer with its descendants, and returns them. Layers that were created in it are removed, too. Layers
   * that were moved into it return to their position in the file that removed it.
   */
  removeSubtree(top: GuidText): GuidText[] {
    const region = this.collectSubtree(top, (key) => {
      if (this.isInRemover(key)) this.run.places.set(key, this.remover)
      else this.run.omittedNodes.add(key)
      return !this.isInRemover(key)
    })
    for (const key of region) this.givenUp.add(key)
    return region
  }

  private isInRemover(key: GuidText): boolean {
    return this.run.tables[this.remover].nodes.has(key)
  }

  private collectSubtree(top: GuidText, visitOther: (key: GuidText) => boolean): GuidText[] {
    const region: GuidText[] = []
    const seen = new Set([top])
    const open = [top]
    for (let key = open.pop(); key !== undefined; key = open.pop()) {
      if (this.gone.has(key)) region.push(key)
      for (const child of this.children.get(key) ?? []) {
        if (seen.has(child)) continue
        seen.add(child)
        if (this.gone.has(child) || visitOther(child)) open.push(child)
      }
    }
    return region
  }

  private wasMovedOutOfGroup(key: GuidText): boolean {
    const { base, tables } = this.run
    const left = tables[this.remover]
    const seen = new Set<GuidText>()
    let at = parentKeyOf(base.nodes.get(key))
    if (at === undefined || left.nodes.has(at)) return false
    while (at !== undefined && !left.nodes.has(at) && !seen.has(at)) {
      seen.add(at)
      at = parentKeyOf(base.nodes.get(at))
    }
    return at !== undefined && at === parentKeyOf(left.nodes.get(key))
  }
}
