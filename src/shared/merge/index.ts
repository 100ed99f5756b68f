export { batchOf } from './batch.ts'
export {
  CHUNK_DETAILS_MAX,
  type ChangeDetail,
  ChunkSet,
  displayNodeOf,
  type MergeChunk,
  type MergeSide,
} from './chunks.ts'
export { diff, fieldEqual, type NodeDelta, nodeDelta, ORDER_ITEM } from './differences.ts'
export { ABSENT, type KeyedField, keyedFields } from './keyed-fields.ts'
export { type MergeResult, type MergeStats, mergeTables } from './merge.ts'
export { MergedTable } from './merged-table.ts'
export { newRefs, refsOf } from './references.ts'
export type {
  ConflictKind,
  MergeConflict,
  MergeDirection,
  MergeInput,
  MergeOptions,
  MergeResolutions,
} from './run.ts'
export { MergeInvalidError, validate } from './validate.ts'
