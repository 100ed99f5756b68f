export * from './asset-identity.ts'
export * from './blobs.ts'
export * from './component-outline.ts'
export * from './computed-fields.ts'
export * from './convert.ts'
export * from './default-values.ts'
export * from './detached-layers.ts'
export * from './diff.ts'
export * from './fields.ts'
export * from './layer-positions.ts'
export * from './merge-flags.ts'
export * from './merge-items.ts'
export {
  EMPTY_LIST_KEY,
  joinKeys,
  MERGE_SHAPES,
  type MergeShape,
  type PartsByKey,
  type SchemaValueType,
  TEXT_SHAPE,
} from './merge-rules.ts'
export * from './moved-entries.ts'
export * from './new-document.ts'
export * from './node-table.ts'
export * from './overwritten-values.ts'
export * from './pending-changes.ts'
export * from './pending-texts.ts'
export { convertDerivedData, convertThumbnailHash } from './repair-foreign-nodes.ts'
export * from './schema-conversion.ts'
export * from './schema-values.ts'
export * from './slot-content.ts'
export * from './snapshot-losses.ts'
export * from './tree-repair.ts'
