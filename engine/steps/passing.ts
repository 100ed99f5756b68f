import { MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { AFTER, BEFORE, FIELD, ROW } from './kept.ts'
import type { Step } from './steps.ts'

/**
 * How many bytes of new path shapes (points and curves) may accumulate before `letPathsGo` searches for unused ones.
 * `ENOUGH_PER_LAYER` is added for each node.
 */
const ENOUGH = 1 << 20
/** Additional bytes of path shapes per node of the document, because the search takes longer in large documents. */
const ENOUGH_PER_LAYER = 100

/**
 * Frees the memory of path shapes that neither a layer nor an undo step uses any more. Whenever the user moves a point,
 * the whole path is stored as a new shape. Shapes that only undo steps use are stored as their difference from the next
 * one.
 */
export function letPathsGo(doc: Doc, histories: Iterable<readonly Step[]>): void {
  if (doc.blobs.passed < ENOUGH + doc.size * ENOUGH_PER_LAYER || doc.replaced) return
  const named = new Set<number>()
  const name = (shape: number) => void named.add(shape)
  for (const rec of doc.records()) eachShape(rec, name)
  doc.trace?.forEach(({ before }, { rec }) => {
    eachShape(before, name)
    eachShape(rec, name)
  })
  const past: [number, number][] = []
  for (const steps of histories) for (const step of steps) pastShapes(step, name, past)
  doc.blobs.keep(named, new Map(past))
}

/**
 * Finds the path shapes to which an undo step refers. If the step replaced one shape by another, both are added to
 * `past`. `name` is called for all other shapes.
 */
function pastShapes(
  { edits: { whole, rows } }: Step,
  name: (shape: number) => void,
  past: [number, number][],
) {
  for (const edit of whole.values())
    for (const fields of [edit.before, edit.after, edit.created, edit.removed])
      if (fields) eachShape(fields, name)
  for (let at = 0; at < rows.length; at += ROW) {
    const field = rows[at + FIELD] as string
    if (!Object.hasOwn(PLACES, field)) continue
    const [before, after] = [rows[at + BEFORE], rows[at + AFTER]] as NodeChange['vectorData'][]
    const [from, to] = [before?.vectorNetworkBlob, after?.vectorNetworkBlob]
    if (field === 'vectorData' && from !== undefined && to !== undefined) past.push([from, to], [to, to])
    else for (const value of [before, after]) eachShape({ [field]: value }, name)
  }
}

const OWNERS: ReadonlySet<string> = new Set(['VectorData'])
/** Fields of a record that can contain path shapes, with the types of their values. */
const PLACES = {
  vectorData: 'VectorData',
  symbolData: 'SymbolData',
  derivedSymbolData: 'NodeChange',
  instanceOverrideStash: 'InstanceOverrideStash',
} as const

/**
 * Calls `name` with the index of each path shape that a record uses. An instance can contain changed shapes of its
 * component's layers.
 */
export function eachShape(rec: Partial<NodeChange>, name: (shape: number) => void): void {
  if (rec.vectorData) visit(rec.vectorData, PLACES.vectorData, name)
  if (rec.symbolData) visit(rec.symbolData, PLACES.symbolData, name)
  if (rec.derivedSymbolData) visit(rec.derivedSymbolData, PLACES.derivedSymbolData, name)
  if (rec.instanceOverrideStash) visit(rec.instanceOverrideStash, PLACES.instanceOverrideStash, name)
}

function visit(value: unknown, type: string, name: (shape: number) => void): void {
  if (Array.isArray(value)) {
    for (const one of value) visit(one, type, name)
    return
  }
  if (!value || typeof value !== 'object') return
  const shape = (value as { vectorNetworkBlob?: number }).vectorNetworkBlob
  if (type === 'VectorData' && shape !== undefined) name(shape)
  for (const [field, { type: inner }] of MODEL.fieldsToward(type, OWNERS))
    visit((value as Record<string, unknown>)[field], inner!, name)
}
