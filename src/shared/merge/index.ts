export { createMergeMessage } from './batch.ts'
export {
  type ChangeDetail,
  ChunkCollector,
  MAX_CHUNK_DETAILS,
  type MergeChunk,
  type MergeSide,
  reviewNodeOf,
} from './chunks.ts'
export {
  compareDocuments,
  compareNodes,
  ITEM_ORDER_KEY,
  isFieldEqual,
  type NodeChanges,
} from './differences.ts'
export { createKeyedFields, type KeyedField, MISSING_VALUE } from './keyed-fields.ts'
export { type MergeResult, type MergeStats, mergeDocuments } from './merge.ts'
export { MergedDocument } from './merged-table.ts'
export { collectReferences, findNewReferences } from './references.ts'
export type {
  ConflictKind,
  MergeConflict,
  MergeDirection,
  MergeInput,
  MergeOptions,
  MergeResolutions,
} from './run.ts'
export { MergeInvalidError, validateMergedDocument } from './validate.ts'
