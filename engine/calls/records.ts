import { putIn, valueIn } from '../../src/shared/document/index.ts'
import {
  type EngineNodeChange,
  MODEL,
  type NodeChange,
  toEngineValue,
} from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { ANY_FIELD, type NodeRecord } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Fields, Layer } from '../layer.ts'

/** Records as pages read them: effective values in engine form, boxes after layout. */

const fields = MODEL.def('NodeChange').byName
const order = new Map(MODEL.def('NodeChange').fields.map((field, i) => [field.name, i]))

/** Never part of an answer: they say nothing about the layer, or are computed. */
const LEFT_OUT = new Set([
  'phase',
  'clearedFields',
  'derivedTextData',
  'derivedSymbolData',
  'fillGeometry',
  'strokeGeometry',
])

/** Types whose values look the same in both forms. */
const CONVERTED: ReadonlySet<string> = new Set(['GUID'])
const plainTypes = new Map<string, boolean>()

function isPlain(type: string): boolean {
  let plain = plainTypes.get(type)
  if (plain === undefined) {
    plain = !MODEL.canContain(type, CONVERTED)
    for (const name of MODEL.reach(type))
      for (const field of MODEL.def(name).fields)
        if (field.type === 'int64' || field.type === 'uint64' || (field.type === 'byte' && field.isArray))
          plain = false
    plainTypes.set(type, plain)
  }
  return plain
}

/** Values are never changed in place, so their converted forms can be kept beside them. */
const converted = new WeakMap<object, unknown>()

/** `keeps`: somebody will ask for it again. */
function engineValue(name: string, value: unknown, keeps = true): unknown {
  if (value === null || typeof value !== 'object') return typeof value === 'bigint' ? Number(value) : value
  const field = fields.get(name)!
  const type = field.type!
  if (isPlain(type)) return value
  let known = converted.get(value)
  if (known === undefined) {
    known = toEngineValue(MODEL, type, field.isArray, value)
    if (known !== undefined && keeps) converted.set(value, known)
  }
  return known
}

interface Answered {
  seen: number
  /** What the record was made from, and how many fields that has. */
  shown: NodeChange
  fields: number
  record: EngineNodeChange
}

/** The whole record that pages were last given of a layer; none for what instances show, put together each time. */
export const lastRecord = (layer: Layer): unknown =>
  ((layer as Partial<DocNode>).answered as Answered | undefined)?.record

/**
 * Readers share it: nobody changes an answer. `changed` gets the fields in which a whole record is another than the last,
 * or `ANY_FIELD`.
 */
export function nodeRecord(
  layer: Layer,
  only: readonly string[] | null,
  childIds: boolean,
  changed?: Set<string>,
): NodeRecord {
  const known = only ? someFields(layer, only) : wholeRecord(layer, changed)
  const slotHost = !!layer.get('isSlotContent') || (!!layer.holder && !!layer.get('isSlot'))
  if (!only && !childIds && !layer.holder && !slotHost) return known as unknown as NodeRecord
  const result = (only ? known : { ...known }) as unknown as NodeRecord
  if (childIds) {
    // an animation style holds the animations that it makes
    const children = layer.node.rec.styleType === 'ANIMATION' ? layer.node.motion : layer.children
    result.childIds = children.map((child) => child.id)
  }
  if (layer.holder) result.derived = true
  if (slotHost) result.slotHost = true
  return result
}

/**
 * Puts no record together for single fields: of what instances show that takes longer than everything else. All fields
 * are as they are stored, whatever layout and loaded fonts make of them.
 */
export function glanceAt(layer: Layer, only: readonly string[] | null): NodeRecord {
  if (!only) return inEngineForm(layer, storedOf(layer), false) as unknown as NodeRecord
  const result: Record<string, unknown> = { guid: layer.id, type: layer.get('type') }
  for (const name of only) {
    if (name === 'parentIndex') result[name] = { guid: layer.parent?.id ?? '' }
    else if (fields.has(name)) result[name] = engineValue(name, layer.get(name as keyof Fields))
  }
  return result as unknown as NodeRecord
}

function storedOf(layer: Layer): NodeChange {
  const { rec } = layer.node
  // the record of a layer inside an instance would be noted as read
  if (layer.holder) return (layer.whole ?? rec) as NodeChange
  return { ...hooks.record(layer), size: rec.size, transform: rec.transform }
}

/** Absent fields stay absent in answers: readers know the defaults. */
function someFields(layer: Layer, only: readonly string[]): Record<string, unknown> {
  const result: Record<string, unknown> = { guid: layer.id, type: layer.get('type') }
  const { rec, over } = layer as Partial<DocNode>
  let record = over === null ? rec : undefined
  for (const name of only) {
    if (name === 'guid' || name === 'type' || !fields.has(name)) continue
    // what an instance shows is put together for each question: one is enough for all fields
    const stored =
      name === 'size' || name === 'transform'
        ? layer.laid[name]
        : (record ??= hooks.record(layer))[name as keyof NodeChange]
    if (stored == null) continue
    const value = engineValue(name, stored)
    if (value !== undefined) result[name] = value
  }
  if (result.parentIndex && layer.holder) result.parentIndex = parentOf(layer, result.parentIndex)
  return result
}

function wholeRecord(layer: Layer, changed?: Set<string>): EngineNodeChange {
  if (!(layer as Partial<DocNode>).rec) return inEngineForm(layer, hooks.record(layer))
  const node = layer as DocNode
  const known = node.answered as Answered | undefined
  if (known?.seen === node.seen) return known.record
  const shown = hooks.record(node)
  if (known && patch(known, shown, changed)) {
    known.seen = node.seen
    return known.record
  }
  changed?.add(ANY_FIELD)
  const made = inEngineForm(node, shown)
  node.answered = {
    seen: node.seen,
    shown,
    fields: Object.keys(shown).length,
    record: made,
  } satisfies Answered
  return made
}

function inEngineForm(layer: Layer, shown: NodeChange, keeps = true): EngineNodeChange {
  const names = Object.keys(shown)
    .filter((name) => shown[name as keyof NodeChange] != null && !LEFT_OUT.has(name) && order.has(name))
    .sort((a, b) => order.get(a)! - order.get(b)!)
  const record: Record<string, unknown> = {}
  for (const name of names) {
    const value = engineValue(name, shown[name as keyof NodeChange], keeps)
    if (value !== undefined) record[name] = value
  }
  record.guid = layer.id
  record.type = layer.get('type')
  if (layer.holder && record.parentIndex) record.parentIndex = parentOf(layer, record.parentIndex)
  return record as EngineNodeChange
}

/** Gives the last answer the values that are others now; false when that takes a new one, as when a field went. */
function patch(answer: Answered, shown: NodeChange, changed?: Set<string>): boolean {
  const { shown: before } = answer
  const record: Record<string, unknown> = { ...answer.record }
  let [count, added] = [0, 0]
  for (const name in shown) {
    count++
    const now = valueIn(shown, name)
    if (now === valueIn(before, name) && (now !== undefined || name in before)) continue
    if (now == null) return false
    if (!(name in record)) {
      if (name in before || LEFT_OUT.has(name) || !order.has(name)) return false
      added++
    }
    putIn(record, name, engineValue(name, now))
    changed?.add(name)
  }
  if (count !== answer.fields + added) return false
  answer.record = record as EngineNodeChange
  answer.shown = shown
  answer.fields = count
  return true
}

function parentOf(layer: Layer, index: unknown) {
  return { ...(index as object), guid: layer.parent?.id ?? '' }
}
