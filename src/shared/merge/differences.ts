import {
  type BlobLookup,
  canChangeTypeInPlace,
  deepEqual,
  isEquivalentToAbsent,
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
import {
  createKeyedFields,
  IDENTITY_FIELDS,
  type ItemsByKey,
  type KeyedField,
  MISSING_VALUE,
} from './keyed-fields.ts'

/** The parts of a document that are needed to compare it. */
export interface ComparableDocument {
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
export interface NodeChanges {
  key: GuidText
  guid: GUID
  /** A node whose type changed also counts as created, unless one type can be converted to the other. */
  phase: 'created' | 'removed' | 'updated'
  fields: FieldChange[]
  items: ItemChange[]
}

/** Key of an additional item that contains the order of all other items. */
export const ITEM_ORDER_KEY = ' order'

type Fields = Record<string, unknown>
export const readField = (record: object | undefined, field: string): unknown =>
  (record as Fields | undefined)?.[field] ?? MISSING_VALUE

/** Whether two values of a field are the same. A missing value equals the default one. */
export function isFieldEqual(
  field: string,
  a: unknown,
  b: unknown,
  blobA: BlobLookup,
  blobB: BlobLookup,
  model: SchemaModel = MODEL,
): boolean {
  const absent = (value: unknown) => value === MISSING_VALUE || isEquivalentToAbsent(field, value, model)
  const known = model.definition('NodeChange').byName.get(field)
  if (a !== MISSING_VALUE && b !== MISSING_VALUE) {
    if (!known?.type) return a === b
    // a quick comparison first, because most fields are unchanged and a comparison by the schema takes longer
    if (!model.canContain(known.type, model.definitionsWithBlobs()) && deepEqual(a, b)) return true
    if (valuesEqual(model, known.type, known.isArray, a, b, blobA, blobB)) return true
  }
  return absent(a) && absent(b)
}

export interface CompareOptions {
  model?: SchemaModel
  keys?: Iterable<GuidText>
}

/** Returns the changes of each node between the documents `before` and `after`. */
export function compareDocuments(
  before: ComparableDocument,
  after: ComparableDocument,
  options: CompareOptions = {},
): { deltas: Map<GuidText, NodeChanges> } {
  const { model = MODEL, keys = allNodeKeys(before, after) } = options
  const deltas = new Map<GuidText, NodeChanges>()
  const keyed = createKeyedFields(model)
  const blobA: BlobLookup = (index) => before.blob(index)
  const blobB: BlobLookup = (index) => after.blob(index)
  for (const key of keys) {
    const [old, now] = [before.nodes.get(key), after.nodes.get(key)]
    if (old === now) continue
    if (!now) {
      deltas.set(key, { key, guid: old!.guid!, phase: 'removed', fields: [], items: [] })
    } else if (!old || !canChangeTypeInPlace(old.type, now.type)) {
      deltas.set(key, {
        key,
        guid: now.guid!,
        phase: 'created',
        fields: fieldChangesOfCreatedNode(old, now),
        items: [],
      })
    } else {
      const delta = compareNodes(old, now, keyed, blobA, blobB, model)
      if (delta) deltas.set(key, delta)
    }
  }
  return { deltas }
}

function* allNodeKeys(a: ComparableDocument, b: ComparableDocument): Generator<GuidText> {
  yield* a.nodes.keys()
  for (const key of b.nodes.keys()) if (!a.nodes.has(key)) yield key
}

const isComparedField = (name: string) => !IDENTITY_FIELDS.has(name) && !DERIVED.has(name)

/**
 * Returns the fields of a created node. If it replaced a node of another type, that node's other fields are listed as
 * removed.
 */
function fieldChangesOfCreatedNode(
  replacedNode: NodeChange | undefined,
  createdNode: NodeChange,
): FieldChange[] {
  const names = new Set([...Object.keys(createdNode), ...Object.keys(replacedNode ?? {})])
  return [...names].flatMap((field) => {
    const [before, after] = [readField(replacedNode, field), readField(createdNode, field)]
    return isComparedField(field) && before !== after ? [{ field, before, after }] : []
  })
}

/** Returns the changes between two records of the same node, or undefined if there are none. */
export function compareNodes(
  oldNode: NodeChange,
  newNode: NodeChange,
  keyedFields: ReadonlyMap<string, KeyedField>,
  blobA: BlobLookup,
  blobB: BlobLookup,
  model: SchemaModel = MODEL,
): NodeChanges | undefined {
  const fields: FieldChange[] = []
  const items: ItemChange[] = []
  const compare = (field: string) => {
    const [before, after] = [readField(oldNode, field), readField(newNode, field)]
    if (before === after || !isComparedField(field)) return
    if (isFieldEqual(field, before, after, blobA, blobB, model)) return
    const named = keyedFields.get(field)
    if (named) items.push(...compareItems(named, before, after, blobA, blobB))
    else fields.push({ field, before, after })
  }
  for (const field in oldNode) compare(field)
  for (const field in newNode) if (!(field in oldNode)) compare(field)
  if (fields.length === 0 && items.length === 0) return undefined
  return { key: guidKey(newNode.guid!), guid: newNode.guid!, phase: 'updated', fields, items }
}

function compareItems(
  keyedField: KeyedField,
  before: unknown,
  after: unknown,
  blobA: BlobLookup,
  blobB: BlobLookup,
): ItemChange[] {
  const { field } = keyedField
  const [old, now] = [keyedField.items(before), keyedField.items(after)]
  const changes: ItemChange[] = []
  for (const itemKey of new Set([...old.keys(), ...now.keys()])) {
    const [a, b] = [
      old.has(itemKey) ? old.get(itemKey) : MISSING_VALUE,
      now.has(itemKey) ? now.get(itemKey) : MISSING_VALUE,
    ]
    if (a !== MISSING_VALUE && b !== MISSING_VALUE && keyedField.itemEqual(itemKey, a, b, blobA, blobB))
      continue
    changes.push({ field, itemKey, before: a, after: b })
  }
  if (keyedField.ordered && isReordered(old, now))
    changes.push({ field, itemKey: ITEM_ORDER_KEY, before: [...old.keys()], after: [...now.keys()] })
  return changes
}

/** Whether the items that both lists contain are in a different order. */
function isReordered(old: ItemsByKey, now: ItemsByKey): boolean {
  const left = [...old.keys()].filter((key) => now.has(key))
  const right = [...now.keys()].filter((key) => old.has(key))
  return left.some((key, i) => key !== right[i])
}
