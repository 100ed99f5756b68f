export * from './absent.ts'
export * from './blobs.ts'
export * from './build.ts'
export * from './convert.ts'
export * from './detached.ts'
export * from './diff.ts'
export * from './fields.ts'
export { keepVuzirDerived, vuzirPaintFixups } from './foreign-nodes.ts'
export * from './intents.ts'
export * from './items.ts'
export * from './laid.ts'
export {
  EMPTY_LIST_KEY,
  joinKeys,
  MERGE_SHAPES,
  type MergeShape,
  type PartsByKey,
  type SchemaValueType,
  TEXT_SHAPE,
} from './lists.ts'
export * from './losses.ts'
export * from './ordered-texts.ts'
export * from './outline.ts'
export * from './overruled.ts'
export * from './pending.ts'
export * from './places.ts'
export * from './project.ts'
export * from './slot-content.ts'
export * from './structure.ts'
export * from './table.ts'
export * from './values.ts'
export * from './versions.ts'
export * from './went-to.ts'
