export {
  compareDocuments,
  compareNodes,
  ITEM_ORDER_KEY,
  isFieldEqual,
  type NodeChanges,
} from './differences.ts'
export { createKeyedFields, type KeyedField, MISSING_VALUE } from './keyed-fields.ts'
export { type MergeResult, type MergeStats, mergeDocuments } from './merge-documents.ts'
export { createMergeMessage } from './merge-message.ts'
export type {
  ConflictKind,
  MergeConflict,
  MergeDirection,
  MergeInput,
  MergeOptions,
  MergeResolutions,
} from './merge-state.ts'
export { MergedDocument } from './merged-document.ts'
export { collectReferences, findNewReferences } from './node-references.ts'
export {
  type ChangeDetail,
  ChunkCollector,
  displayNodeKeyOf,
  MAX_CHUNK_DETAILS,
  type MergeChunk,
  type MergeSide,
} from './review-chunks.ts'
export { MergeInvalidError, validateMergedDocument } from './validate-merge.ts'
