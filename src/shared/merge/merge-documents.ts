/*
 * Runs a whole merge and describes it for a review. The steps share one `MergeState`: whole
 * library components and removals are settled first, then the source's remaining changes are
 * merged node by node, and positions are finalized last. The batch for the receiving file, which
 * is the target, is derived from the finished document. The review is built separately from the
 * source's changes, grouped into chunks by the node that displays them.
 */
import type { GuidText, Message } from '../schema/index.ts'
import { compareDocuments, type NodeChanges } from './differences.ts'
import { EDIT_INFO_FIELDS, isOnlyEditInfoChanged } from './intentional-changes.ts'
import { createKeyedFields, MISSING_VALUE } from './keyed-fields.ts'
import { createLibraryComponentFinder, takeNewerLibraryComponents } from './library-components.ts'
import { createMergeMessage } from './merge-message.ts'
import { INSTANCE_LAYER_KEY, mergeNode } from './merge-node.ts'
import { finalizePositions } from './merge-positions.ts'
import { type MergeConflict, type MergeInput, type MergeOptions, MergeState } from './merge-state.ts'
import type { MergedDocument } from './merged-document.ts'
import { findNewReferences } from './node-references.ts'
import { mergeRemovals } from './removals.ts'
import {
  type ChangeDetail,
  ChunkCollector,
  displayNodeKeyOf,
  MAX_CHUNK_DETAILS,
  type MergeChunk,
} from './review-chunks.ts'
import { clearSoftDeletedFlags, mergeSoftDeletions } from './soft-deleted.ts'
import { validateMergedDocument } from './validate-merge.ts'

/**
 * Apart from the conflicts, these numbers count the nodes that the source changed, as a review
 * describes them. They don't count the changes in the batch.
 */
export interface MergeStats {
  created: number
  removed: number
  updated: number
  conflicts: number
}

export interface MergeResult {
  chunks: MergeChunk[]
  conflicts: MergeConflict[]
  /** Ids of the conflicts that no user has decided yet. */
  unresolved: string[]
  stats: MergeStats
  /** The changes that turn the receiving file's current document into the merged one. */
  batch: Message
}

/**
 * Merges a branch into its main file, or the main file into the branch. If both files changed the same thing
 * differently, this is a conflict. Until a user decides, the receiving file's value stays, and nothing is removed that
 * the other file changed.
 */
export function mergeDocuments(
  input: MergeInput,
  options: MergeOptions = {},
): { result: MergeResult; merged: MergedDocument } {
  const run = new MergeState(input, options)
  const { merged, model } = run
  takeNewerLibraryComponents(run)
  mergeRemovals(run, 'source')
  mergeRemovals(run, 'target')
  // The keys are just collected here. The flags are cleared after the loop, once the nodes have
  // been merged.
  const shownAgain = [...mergeSoftDeletions(run, 'source'), ...mergeSoftDeletions(run, 'target')]
  const keyed = createKeyedFields(model)
  for (const delta of run.changes.source.values()) {
    const { key, phase } = delta
    // Removals were handled above, and finished nodes already have their final content. Merging
    // them again would mix two versions of a library component.
    if (phase === 'removed' || run.finishedNodes.has(key) || run.omittedNodes.has(key)) continue
    // A node that the target lacks is added only if the base lacks it too. If the base has it, the
    // target removed it, and that was decided by `mergeRemovals`.
    if (run.tables.target.nodes.has(key)) {
      mergeNode(run, delta, keyed)
    } else if (!run.base.nodes.has(key)) {
      merged.set(key, run.importRecord(run.tables.source, key)!)
      run.nodesMovedBySource.add(key)
    }
  }
  clearSoftDeletedFlags(run, shownAgain)
  // Nodes have to be gone before positions are finalized and the document is validated, so that
  // both steps see the final set of nodes.
  for (const key of run.omittedNodes) merged.delete(key)
  finalizePositions(run)
  validateMergedDocument(merged, run.tables.target)

  const { chunks, stats } = createReviewChunks(run)
  const conflicts = [...run.conflicts.values()]
  const batch = createMergeMessage(run.tables.target, merged, model)
  return { result: { chunks, conflicts, unresolved: run.unresolved, stats, batch }, merged }
}

/**
 * Collects the source's changes first, then adds conflicts, and finally marks chunks that the
 * target changed too. Chunk indexes are read only after `finalizeChunks`, so references between
 * chunks wait in `refs` until then.
 */
function createReviewChunks(state: MergeState): { chunks: MergeChunk[]; stats: MergeStats } {
  const { base, changes, model } = state
  const { target, source } = state.tables
  const set = new ChunkCollector([source, target, base], (display) => {
    const delta = changes.source.get(display)
    // The node replaced one of another type under the same key, so it isn't new to the reader and
    // its chunk gets no phase.
    if (delta?.phase === 'created' && base.nodes.has(display)) return null
    const phase = delta && phaseForReview(state, delta)
    return phase === 'updated' ? null : (phase ?? null)
  })
  const displayOf = (key: GuidText) => displayNodeKeyOf(set.findTableContaining(key) ?? source, key)
  const rootInBase = createLibraryComponentFinder(base)
  const stats: MergeStats = { created: 0, removed: 0, updated: 0, conflicts: state.conflicts.size }
  const refs: [MergeChunk, GuidText][] = []

  for (const [key, delta] of changes.source) {
    if (isOnlyEditInfoChanged(delta)) continue
    // both files made the same change, so there is nothing to review
    if (changes.target.has(key) && compareDocuments(target, source, { model, keys: [key] }).deltas.size === 0)
      continue
    const display = displayOf(key)
    set.markChanged(display, state.sides.source)
    const chunk = set.getOrCreateChunk(display)
    const phase = phaseForReview(state, delta)
    chunk.nodeChanges.push({ guid: key, phase })
    stats[phase]++
    // True if the displayed node is itself the outermost library component in the base. The finder
    // gives null for a node that the base lacks, so a newly added copy doesn't count as an update.
    addChangeDetail(state, chunk, delta, rootInBase(display) === display)
    for (const ref of findNewReferences(model, delta, base.nodes.get(key), source.nodes.get(key)))
      refs.push([chunk, ref])
  }
  // A conflict may concern a node without a chunk so far. Creating one here guarantees that the
  // lookup of its index below finds something.
  for (const { guid, id } of state.conflicts.values())
    set.getOrCreateChunk(displayOf(guid)).conflicts.push(id)
  // The target's changes never create a chunk, because the receiving file already has them. They
  // just mark chunks that the source or a conflict created.
  for (const [key, delta] of changes.target) {
    if (isOnlyEditInfoChanged(delta)) continue
    const display = displayOf(key)
    if (set.has(display)) set.markChanged(display, state.sides.target)
  }

  const chunks = set.finalizeChunks()
  for (const conflict of state.conflicts.values()) conflict.chunk = set.get(displayOf(conflict.guid))!.index
  for (const [chunk, ref] of refs) {
    const from = set.get(displayOf(ref))
    const known = chunk.chunksAffectingThisChunk
    // A chunk doesn't list itself or the same chunk twice, and references to nodes without a chunk
    // are dropped.
    if (from && from !== chunk && !known.includes(from.index)) known.push(from.index)
  }
  return { chunks, stats }
}

/**
 * Returns how a review describes the change of a node. A component that was only marked as deleted, because instances
 * still need it, counts as removed.
 */
function phaseForReview({ base, tables }: MergeState, { key, phase }: NodeChanges): NodeChanges['phase'] {
  const [was, is] = [base, tables.source].map(({ nodes }) => nodes.get(key)?.isSoftDeleted === true)
  // For example, a component that is unmarked in the base and marked in the source was 'updated',
  // but is shown as 'removed'. The reverse is shown as 'created'.
  return phase !== 'updated' || was === is ? phase : is ? 'removed' : 'created'
}

function addChangeDetail(state: MergeState, chunk: MergeChunk, delta: NodeChanges, isLibraryCopy: boolean) {
  if (delta.phase === 'updated' && chunk.phase === null && isLibraryCopy) chunk.libraryUpdate = true
  chunk.details ??= []
  // Only the details are limited. The node is already in `nodeChanges` and in the statistics, and
  // `libraryUpdate` was set before this return.
  if (chunk.details.length >= MAX_CHUNK_DETAILS) return
  const fields = new Map<string, ChangeDetail['fields'][number]['change']>()
  const phase = phaseForReview(state, delta)
  // Created and removed nodes get an empty list of fields, since the phase says enough.
  if (phase === 'updated') {
    for (const { field, before, after } of delta.fields)
      fields.set(field, before === MISSING_VALUE ? 'added' : after === MISSING_VALUE ? 'removed' : 'changed')
    for (const { field, itemKey } of delta.items) {
      // if a text was changed in an instance, list the text as changed, not the instance's component
      const path = field === 'symbolData' && INSTANCE_LAYER_KEY.exec(itemKey)?.[0]
      // Cuts off the path of the layer and whatever follows a '#', so a rest like 'name#1' would
      // be listed as 'name'.
      const changed = path ? itemKey.slice(path.length).split('#')[0]! : field
      // Several changed items of one field give a single entry, and an entry from the loop above
      // keeps its more precise 'added' or 'removed'.
      if (!fields.has(changed)) fields.set(changed, 'changed')
    }
  }
  // The base comes first, so a renamed layer is listed under the name it had before. A new layer
  // is found only in the source.
  const node = state.base.nodes.get(delta.key) ?? state.tables.source.nodes.get(delta.key)
  chunk.details.push({
    guid: delta.key,
    name: node?.name ?? '',
    type: node?.type ?? '',
    phase,
    fields: [...fields].flatMap(([field, change]) =>
      EDIT_INFO_FIELDS.has(field) ? [] : [{ field, change }],
    ),
  })
}
