import { MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { AFTER, BEFORE, FIELD, ROW } from './kept.ts'
import type { Step } from './steps.ts'

/** So many bytes of shapes may come before it is worth looking who names them; more where more layers are to be asked. */
const ENOUGH = 1 << 20
const ENOUGH_PER_LAYER = 100

/**
 * Each move of a point makes a new shape of the whole path. Those that no layer and no step names any more are let go,
 * and those that only steps name are kept as what differs from the next.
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
const PLACES = {
  vectorData: 'VectorData',
  symbolData: 'SymbolData',
  derivedSymbolData: 'NodeChange',
  instanceOverrideStash: 'InstanceOverrideStash',
} as const

/** The shapes that a record names: its own, and what an instance changes in those of its component. */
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
