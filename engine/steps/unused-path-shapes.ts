import { MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { AFTER, BEFORE, FIELD, ROW } from './compact-edits.ts'
import type { Step } from './steps.ts'

/**
 * How many bytes of new path shapes (points and curves) may accumulate before `freeUnusedPathShapes` searches for
 * unused ones. `MIN_NEW_SHAPE_BYTES_PER_NODE` is added for each node.
 */
const MIN_NEW_SHAPE_BYTES = 1 << 20
/** Additional bytes of path shapes per node of the document, because the search takes longer in large documents. */
const MIN_NEW_SHAPE_BYTES_PER_NODE = 100

/**
 * Frees the memory of path shapes that neither a layer nor an undo step uses any more. Whenever the user moves a point,
 * the whole path is stored as a new shape. Shapes that only undo steps use are stored as their difference from the next
 * one.
 */
export function freeUnusedPathShapes(doc: Doc, histories: Iterable<readonly Step[]>): void {
  if (
    doc.blobs.newTemporaryBytes < MIN_NEW_SHAPE_BYTES + doc.size * MIN_NEW_SHAPE_BYTES_PER_NODE ||
    doc.replacedRecords
  )
    return
  const named = new Set<number>()
  const name = (shape: number) => void named.add(shape)
  for (const rec of doc.recordsInMemory()) forEachPathShape(rec, name)
  doc.trace?.forEach(({ before }, { rec }) => {
    forEachPathShape(before, name)
    forEachPathShape(rec, name)
  })
  const past: [number, number][] = []
  for (const steps of histories) for (const step of steps) collectStepShapes(step, name, past)
  doc.blobs.dropOrCompressUnused(named, new Map(past))
}

/**
 * Finds the path shapes to which an undo step refers. If the step replaced one shape by another, both are added to
 * `replacedShapes`. `onShape` is called for all other shapes.
 */
function collectStepShapes(
  { edits: { whole, rows } }: Step,
  onShape: (shape: number) => void,
  replacedShapes: [number, number][],
) {
  for (const edit of whole.values())
    for (const fields of [edit.before, edit.after, edit.created, edit.removed])
      if (fields) forEachPathShape(fields, onShape)
  for (let at = 0; at < rows.length; at += ROW) {
    const field = rows[at + FIELD] as string
    if (!Object.hasOwn(TYPES_OF_SHAPE_FIELDS, field)) continue
    const [before, after] = [rows[at + BEFORE], rows[at + AFTER]] as NodeChange['vectorData'][]
    const [from, to] = [before?.vectorNetworkBlob, after?.vectorNetworkBlob]
    if (field === 'vectorData' && from !== undefined && to !== undefined)
      replacedShapes.push([from, to], [to, to])
    else for (const value of [before, after]) forEachPathShape({ [field]: value }, onShape)
  }
}

const SHAPE_TYPES: ReadonlySet<string> = new Set(['VectorData'])
/** Fields of a record that can contain path shapes, with the types of their values. */
const TYPES_OF_SHAPE_FIELDS = {
  vectorData: 'VectorData',
  symbolData: 'SymbolData',
  derivedSymbolData: 'NodeChange',
  instanceOverrideStash: 'InstanceOverrideStash',
} as const

/**
 * Calls `onShape` with the index of each path shape that a record uses. An instance can contain changed shapes of its
 * component's layers.
 */
export function forEachPathShape(rec: Partial<NodeChange>, onShape: (shape: number) => void): void {
  if (rec.vectorData) visitShapesIn(rec.vectorData, TYPES_OF_SHAPE_FIELDS.vectorData, onShape)
  if (rec.symbolData) visitShapesIn(rec.symbolData, TYPES_OF_SHAPE_FIELDS.symbolData, onShape)
  if (rec.derivedSymbolData)
    visitShapesIn(rec.derivedSymbolData, TYPES_OF_SHAPE_FIELDS.derivedSymbolData, onShape)
  if (rec.instanceOverrideStash)
    visitShapesIn(rec.instanceOverrideStash, TYPES_OF_SHAPE_FIELDS.instanceOverrideStash, onShape)
}

function visitShapesIn(value: unknown, type: string, onShape: (shape: number) => void): void {
  if (Array.isArray(value)) {
    for (const one of value) visitShapesIn(one, type, onShape)
    return
  }
  if (!value || typeof value !== 'object') return
  const shape = (value as { vectorNetworkBlob?: number }).vectorNetworkBlob
  if (type === 'VectorData' && shape !== undefined) onShape(shape)
  for (const [field, { type: inner }] of MODEL.fieldsThatCanContain(type, SHAPE_TYPES))
    visitShapesIn((value as Record<string, unknown>)[field], inner!, onShape)
}
