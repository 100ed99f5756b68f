// Functions over values of any definition of a schema. Values are never changed: what differs is copied along
// the way to the difference, and everything else is shared.
import type { NodeChange, SchemaModel } from '../schema/index.ts'
import { valueIn } from './fields.ts'

export type Target = Record<string, unknown>

/** Where a mapped value lies. */
export interface Place {
  /** the value is an element of a list */
  inArray: boolean
  /** the field that holds it, and the definition of that field; empty at the top */
  field: string
  parent: string
}

const TOP: Place = { inArray: false, field: '', parent: '' }

/** What to put in the place of a value of a target definition; undefined drops it. */
export type MapHook = (def: string, value: Target, place: Place) => unknown

/**
 * Maps every nested value of the target definitions, innermost first. Returns the same object when nothing changed, or
 * where it is the caller's `own`, which may change itself.
 */
export function mapValue(
  model: SchemaModel,
  def: string,
  value: unknown,
  targets: ReadonlySet<string>,
  hook: MapHook,
  own = false,
): unknown {
  const isRecord =
    typeof value === 'object' && value !== null && model.has(def) && model.def(def).kind !== 'ENUM'
  return isRecord ? mapRecord(model, def, value as Target, targets, hook, TOP, own) : value
}

function mapRecord(
  model: SchemaModel,
  def: string,
  source: Target,
  targets: ReadonlySet<string>,
  hook: MapHook,
  place: Place,
  own = false,
): unknown {
  let result = source
  const fields = model.fieldsToward(def, targets)
  if (fields.size > 0) {
    for (const key in source) {
      const field = fields.get(key)
      const old = source[key]
      if (field === undefined || typeof old !== 'object' || old === null) continue
      const mapped = field.isArray
        ? mapList(model, field.type!, old, targets, hook, { inArray: true, field: key, parent: def })
        : mapRecord(model, field.type!, old as Target, targets, hook, {
            inArray: false,
            field: key,
            parent: def,
          })
      if (mapped === old) continue
      if (result === source && !own) result = { ...source }
      if (mapped === undefined) delete result[key]
      else result[key] = mapped
    }
  }
  return targets.has(def) ? hook(def, result, place) : result
}

function mapList(
  model: SchemaModel,
  type: string,
  list: unknown,
  targets: ReadonlySet<string>,
  hook: MapHook,
  place: Place,
): unknown {
  if (!Array.isArray(list)) return list
  let copy: unknown[] | undefined
  for (let i = 0; i < list.length; i++) {
    const item = list[i]
    const isRecord = typeof item === 'object' && item !== null
    const mapped = isRecord ? mapRecord(model, type, item, targets, hook, place) : item
    if (copy === undefined && mapped !== list[i]) copy = list.slice(0, i)
    if (copy !== undefined && mapped !== undefined) copy.push(mapped)
  }
  return copy ?? list
}

/** Visits every nested value of the target definitions, outermost first. */
export function walkValue(
  model: SchemaModel,
  def: string,
  value: unknown,
  targets: ReadonlySet<string>,
  visit: (def: string, value: Target) => void,
): void {
  if (typeof value !== 'object' || value === null || !model.has(def) || model.def(def).kind === 'ENUM') return
  if (targets.has(def)) visit(def, value as Target)
  const fields = model.fieldsToward(def, targets)
  if (fields.size === 0) return
  for (const key in value) {
    const field = fields.get(key)
    const part = (value as Target)[key]
    if (field === undefined || part == null) continue
    if (!field.isArray) walkValue(model, field.type!, part, targets, visit)
    else if (Array.isArray(part))
      for (const element of part) walkValue(model, field.type!, element, targets, visit)
  }
}

/** The bytes behind a blob index. */
export type BlobLookup = (index: number) => Uint8Array | undefined

const NO_BLOBS: BlobLookup = () => undefined

/** Whether two values of a type say the same. Blob fields are equal when their bytes are. */
export function valuesEqual(
  model: SchemaModel,
  type: string,
  isArray: boolean,
  a: unknown,
  b: unknown,
  blobA: BlobLookup = NO_BLOBS,
  blobB: BlobLookup = NO_BLOBS,
): boolean {
  if (Object.is(a, b) && !holdsBlobs(model, type, blobA, blobB)) return true
  if (a == null || b == null) return a === b
  if (isArray) {
    if (type === 'byte') {
      const [left, right] = [asBytes(a), asBytes(b)]
      return left !== null && right !== null && bytesEqual(left, right)
    }
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false
    return a.every((element, i) => valuesEqual(model, type, false, element, b[i], blobA, blobB))
  }
  if (typeof a !== 'object' || typeof b !== 'object') return Object.is(a, b)
  if (!model.has(type)) return false
  return recordsEqual(model, type, a as Target, b as Target, blobA, blobB)
}

/** What went through JSON has lists in their place. */
const asBytes = (value: unknown): Uint8Array | null =>
  Array.isArray(value) ? Uint8Array.from(value) : value instanceof Uint8Array ? value : null

// one object in two tables can hold an index that means two different blobs
const holdsBlobs = (model: SchemaModel, type: string, blobA: BlobLookup, blobB: BlobLookup) =>
  blobA !== blobB && model.canContain(type, model.blobOwners())

function recordsEqual(
  model: SchemaModel,
  def: string,
  a: Target,
  b: Target,
  blobA: BlobLookup,
  blobB: BlobLookup,
): boolean {
  const { byName, kind } = model.def(def)
  if (kind === 'ENUM') return false
  for (const key in a) {
    const [left, right] = [a[key], b[key]]
    if (left == null && right == null) continue
    const field = byName.get(key)
    if (!field?.type) {
      if (left !== right) return false
    } else if (field.isBlob) {
      const [bytesA, bytesB] = [blobA(left as number), blobB(right as number)]
      if (!bytesA || !bytesB || !bytesEqual(bytesA, bytesB)) return false
    } else if (!valuesEqual(model, field.type, field.isArray, left, right, blobA, blobB)) {
      return false
    }
  }
  for (const key in b) if (b[key] != null && a[key] == null) return false
  return true
}

/** Deep equality of two schema values of one document; blob indexes of one pool name equal bytes. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (a == null || b == null) return a == null && b == null
  if (typeof a !== 'object' || typeof b !== 'object') return false
  if (a instanceof Uint8Array) return b instanceof Uint8Array && bytesEqual(a, b)
  if (Array.isArray(a)) {
    if (!Array.isArray(b) || a.length !== b.length) return false
    for (let i = 0; i < a.length; i++) if (!sameValue(a[i], b[i])) return false
    return true
  }
  const [left, right] = [a as object, b as object]
  for (const key in left) if (!sameValue(valueIn(left, key), valueIn(right, key))) return false
  for (const key in right) if (valueIn(right, key) != null && valueIn(left, key) == null) return false
  return true
}

export function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a === b) return true
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

/** The node with every blob index replaced: the same object when none changed, or where it is the caller's `own`. */
export function rebaseBlobIndices(
  model: SchemaModel,
  node: NodeChange,
  map: (index: number) => number,
  own = false,
): NodeChange {
  const owners = model.blobOwners()
  if (owners.size === 0) return node
  const rebase: MapHook = (def, value) => {
    const { byName } = model.def(def)
    let result = value
    for (const key in value) {
      const index = value[key]
      if (typeof index !== 'number' || !byName.get(key)?.isBlob) continue
      const mapped = map(index)
      if (mapped === index) continue
      if (result === value) result = { ...value }
      result[key] = mapped
    }
    return result
  }
  return mapValue(model, 'NodeChange', node, owners, rebase, own) as NodeChange
}
