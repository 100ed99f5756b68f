import {
  type BlobLookup,
  isAbsentValue,
  isTypeConversion,
  sameValue,
  valuesEqual,
} from '../document/index.ts'
import {
  DERIVED,
  type GUID,
  type GuidText,
  guidKey,
  MODEL,
  type NodeChange,
  type SchemaModel,
} from '../schema/index.ts'
import { ABSENT, type Items, type KeyedField, keyedFields, NOT_DATA } from './keyed-fields.ts'

/** The parts of a document that are needed to compare it. */
export interface Nodes {
  readonly nodes: ReadonlyMap<GuidText, NodeChange>
  blob(index: number): Uint8Array | undefined
}

export interface FieldChange {
  field: string
  before: unknown
  after: unknown
}

export interface ItemChange extends FieldChange {
  itemKey: string
}

/** The changes of one node between two documents. */
export interface NodeDelta {
  key: GuidText
  guid: GUID
  /** A node whose type changed also counts as created, unless one type can be converted to the other. */
  phase: 'created' | 'removed' | 'updated'
  fields: FieldChange[]
  items: ItemChange[]
}

/** Key of an additional item that contains the order of all other items. */
export const ORDER_ITEM = ' order'

type Fields = Record<string, unknown>
export const fieldOf = (record: object | undefined, field: string): unknown =>
  (record as Fields | undefined)?.[field] ?? ABSENT

/** Whether two values of a field are the same. A missing value equals the default one. */
export function fieldEqual(
  field: string,
  a: unknown,
  b: unknown,
  blobA: BlobLookup,
  blobB: BlobLookup,
  model: SchemaModel = MODEL,
): boolean {
  const absent = (value: unknown) => value === ABSENT || isAbsentValue(field, value, model)
  const known = model.def('NodeChange').byName.get(field)
  if (a !== ABSENT && b !== ABSENT) {
    if (!known?.type) return a === b
    // a quick comparison first, because most fields are unchanged and a comparison by the schema takes longer
    if (!model.canContain(known.type, model.blobOwners()) && sameValue(a, b)) return true
    if (valuesEqual(model, known.type, known.isArray, a, b, blobA, blobB)) return true
  }
  return absent(a) && absent(b)
}

export interface DiffOptions {
  model?: SchemaModel
  keys?: Iterable<GuidText>
}

/** Returns the changes of each node between the documents `before` and `after`. */
export function diff(
  before: Nodes,
  after: Nodes,
  options: DiffOptions = {},
): { deltas: Map<GuidText, NodeDelta> } {
  const { model = MODEL, keys = allNodeKeys(before, after) } = options
  const deltas = new Map<GuidText, NodeDelta>()
  const keyed = keyedFields(model)
  const blobA: BlobLookup = (index) => before.blob(index)
  const blobB: BlobLookup = (index) => after.blob(index)
  for (const key of keys) {
    const [old, now] = [before.nodes.get(key), after.nodes.get(key)]
    if (old === now) continue
    if (!now) {
      deltas.set(key, { key, guid: old!.guid!, phase: 'removed', fields: [], items: [] })
    } else if (!old || !isTypeConversion(old.type, now.type)) {
      deltas.set(key, {
        key,
        guid: now.guid!,
        phase: 'created',
        fields: createdNodeFields(old, now),
        items: [],
      })
    } else {
      const delta = nodeDelta(old, now, keyed, blobA, blobB, model)
      if (delta) deltas.set(key, delta)
    }
  }
  return { deltas }
}

function* allNodeKeys(a: Nodes, b: Nodes): Generator<GuidText> {
  yield* a.nodes.keys()
  for (const key of b.nodes.keys()) if (!a.nodes.has(key)) yield key
}

const isComparedField = (name: string) => !NOT_DATA.has(name) && !DERIVED.has(name)

/**
 * Returns the fields of a created node. If it replaced a node of another type, that node's other fields are listed as
 * removed.
 */
function createdNodeFields(old: NodeChange | undefined, now: NodeChange): FieldChange[] {
  const names = new Set([...Object.keys(now), ...Object.keys(old ?? {})])
  return [...names].flatMap((field) => {
    const [before, after] = [fieldOf(old, field), fieldOf(now, field)]
    return isComparedField(field) && before !== after ? [{ field, before, after }] : []
  })
}

/** Returns the changes between two records of the same node, or undefined if there are none. */
export function nodeDelta(
  old: NodeChange,
  now: NodeChange,
  keyed: ReadonlyMap<string, KeyedField>,
  blobA: BlobLookup,
  blobB: BlobLookup,
  model: SchemaModel = MODEL,
): NodeDelta | undefined {
  const fields: FieldChange[] = []
  const items: ItemChange[] = []
  const compare = (field: string) => {
    const [before, after] = [fieldOf(old, field), fieldOf(now, field)]
    if (before === after || !isComparedField(field)) return
    if (fieldEqual(field, before, after, blobA, blobB, model)) return
    const named = keyed.get(field)
    if (named) items.push(...compareItems(named, before, after, blobA, blobB))
    else fields.push({ field, before, after })
  }
  for (const field in old) compare(field)
  for (const field in now) if (!(field in old)) compare(field)
  if (fields.length === 0 && items.length === 0) return undefined
  return { key: guidKey(now.guid!), guid: now.guid!, phase: 'updated', fields, items }
}

function compareItems(
  named: KeyedField,
  before: unknown,
  after: unknown,
  blobA: BlobLookup,
  blobB: BlobLookup,
): ItemChange[] {
  const { field } = named
  const [old, now] = [named.items(before), named.items(after)]
  const changes: ItemChange[] = []
  for (const itemKey of new Set([...old.keys(), ...now.keys()])) {
    const [a, b] = [
      old.has(itemKey) ? old.get(itemKey) : ABSENT,
      now.has(itemKey) ? now.get(itemKey) : ABSENT,
    ]
    if (a !== ABSENT && b !== ABSENT && named.itemEqual(itemKey, a, b, blobA, blobB)) continue
    changes.push({ field, itemKey, before: a, after: b })
  }
  if (named.ordered && isReordered(old, now))
    changes.push({ field, itemKey: ORDER_ITEM, before: [...old.keys()], after: [...now.keys()] })
  return changes
}

/** Whether the items that are in both lists have another order. */
function isReordered(old: Items, now: Items): boolean {
  const left = [...old.keys()].filter((key) => now.has(key))
  const right = [...now.keys()].filter((key) => old.has(key))
  return left.some((key, i) => key !== right[i])
}
