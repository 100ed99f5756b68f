import { type BlobLookup, canChangeTypeInPlace, joinKeys } from '../document/index.ts'
import type { GuidText, NodeChange, NodeType, TextData } from '../schema/index.ts'
import { mergeSeparateChanges } from '../text/merge-text.ts'
import { layerNameFromText } from '../text/truncate.ts'
import { findDependentValueConflicts } from './dependent-values.ts'
import { ITEM_ORDER_KEY, type ItemChange, isFieldEqual, type NodeChanges, readField } from './differences.ts'
import { createIntentionalFieldFilter, EDIT_INFO_FIELDS, isPublishingField } from './intentional-changes.ts'
import { type ItemsByKey, type KeyedField, MISSING_VALUE } from './keyed-fields.ts'
import type { MergeRole, MergeState } from './merge-state.ts'
import { groupByParent, parentKeyOf } from './merged-document.ts'

type Fields = Record<string, unknown>

/** Fields that a layer keeps when its type changes. */
const TYPE_INDEPENDENT_FIELDS: ReadonlySet<string> = new Set([
  ...EDIT_INFO_FIELDS,
  'parentIndex',
  'transform',
  'name',
  'visible',
  'locked',
  'opacity',
  'blendMode',
])

function setOrDeleteField(record: Fields, field: string, value: unknown) {
  if (value === MISSING_VALUE) delete record[field]
  else record[field] = value
}

/** Merges the changes that the source file made to a node into the target file's version of the node. */
export function mergeNode(
  state: MergeState,
  sourceDelta: NodeChanges,
  keyedFields: ReadonlyMap<string, KeyedField>,
) {
  const { key } = sourceDelta
  const { target, source } = state.tables
  const own = state.changes.target.get(key)
  const there = state.importRecord(source, key)!
  if (!own && sourceDelta.phase === 'created') {
    state.nodesMovedBySource.add(key)
    state.merged.set(key, there)
    return
  }
  const here = state.importRecord(target, key)!
  if (own && hasTypeConflict(state, sourceDelta, own)) {
    resolveTypeConflict(state, key, here, there)
    return
  }
  const result: Fields = { ...here }
  const takesPlace = !state.places.has(key) && mergePosition(state, key, sourceDelta, own, result, there)
  const skipsTransform = state.places.has(key) || parentKeyOf(here) !== parentKeyOf(there)
  const skips = (field: string) => field === 'transform' && skipsTransform
  const decided = own
    ? mergeDependentValues(state, sourceDelta, own, result, there, keyedFields, skips)
    : new Set<string>()
  mergeFields(state, sourceDelta, own, result, there, (field) => decided.has(field) || skips(field))
  mergeItems(state, sourceDelta, own, result, there, keyedFields, decided)
  if (takesPlace) state.nodesMovedBySource.add(key)
  state.merged.set(key, result as NodeChange)
}

// ---------------------------------------------------------------- types

const isCompatibleType = (a: NodeType | undefined, b: NodeType | undefined) =>
  a === b || (canChangeTypeInPlace(a, b) && b === 'SYMBOL') || (canChangeTypeInPlace(b, a) && a === 'SYMBOL')

/**
 * Whether the files disagree about a layer's type: at least one changed it, and the other changed something that
 * depends on the old type.
 */
function hasTypeConflict(state: MergeState, sourceDelta: NodeChanges, targetDelta: NodeChanges): boolean {
  const old = state.base.nodes.get(sourceDelta.key)
  const [here, there] = [state.tables.target, state.tables.source].map(
    (table) => table.nodes.get(sourceDelta.key)?.type,
  )
  if (!old || isCompatibleType(here, there)) return false
  const changesKind = ({ items, fields }: NodeChanges) =>
    items.length > 0 || fields.some(({ field }) => !TYPE_INDEPENDENT_FIELDS.has(field))
  // It is no conflict if only one file changed the type, and the other file changed nothing that depends on it. The new
  // type is taken then.
  return (here !== old.type || changesKind(targetDelta)) && (there !== old.type || changesKind(sourceDelta))
}

/**
 * Merges a layer that has different types in the two files. Fields of different types can't be mixed, so one file's
 * record is taken completely, with the new layers that this file added to it.
 */
function resolveTypeConflict(
  state: MergeState,
  key: GuidText,
  targetRecord: NodeChange,
  sourceRecord: NodeChange,
) {
  const base = state.importRecord(state.base, key)
  const pick = state.recordAndResolveConflict({
    kind: 'type',
    guid: key,
    field: 'type',
    base,
    target: targetRecord,
    source: sourceRecord,
  })
  const loser: MergeRole = pick === 'source' ? 'target' : 'source'
  const children = groupByParent(state.tables[loser].nodes)
  const open = [...(children.get(key) ?? [])].filter((child) => !state.base.nodes.has(child))
  for (let child = open.pop(); child !== undefined; child = open.pop()) {
    state.omittedNodes.add(child)
    if (loser === 'target') state.merged.delete(child)
    for (const below of children.get(child) ?? []) if (!state.base.nodes.has(below)) open.push(below)
  }
  if (pick === 'source') state.merged.set(key, sourceRecord)
}

// ---------------------------------------------------------------- positions

/**
 * Merges a node's parent and its position among its siblings. Returns true if those of the source file are taken. If
 * the files only sorted the same siblings differently, the target file's order stays.
 */
function mergePosition(
  state: MergeState,
  guid: GuidText,
  sourceDelta: NodeChanges,
  targetDelta: NodeChanges | undefined,
  mergedFields: Fields,
  sourceRecord: NodeChange,
): boolean {
  const here = mergedFields as NodeChange
  const old = state.base.nodes.get(guid)
  const [was, mine, theirs] = [old, here, sourceRecord].map(parentKeyOf)
  const changes = (change: NodeChanges | undefined, field: string) =>
    change?.fields.some((each) => each.field === field) === true
  if (mine === theirs) {
    if (changes(targetDelta, 'parentIndex') || !changes(sourceDelta, 'parentIndex')) return false
    setOrDeleteField(mergedFields, 'parentIndex', readField(sourceRecord, 'parentIndex'))
    return true
  }
  const shifts = (role: MergeRole, change: NodeChanges | undefined) =>
    changes(change, 'transform') && createIntentionalFieldFilter(state.tables[role], change!)('transform')
  const isMoved = {
    target: mine !== was || shifts('target', targetDelta),
    source: theirs !== was || shifts('source', sourceDelta),
  }
  if (!isMoved.source) return false
  if (isMoved.target) {
    const place = { base: old?.parentIndex, target: here.parentIndex, source: sourceRecord.parentIndex }
    if (state.recordAndResolveConflict({ kind: 'place', guid, field: 'parentIndex', ...place }) !== 'source')
      return false
  }
  copyPosition(mergedFields, sourceRecord)
  return true
}

/** Copies a node's parent and transform. They belong together, because a transform is relative to the parent. */
export function copyPosition(result: Fields, from: NodeChange) {
  setOrDeleteField(result, 'parentIndex', readField(from, 'parentIndex'))
  setOrDeleteField(result, 'transform', readField(from, 'transform'))
}

// ---------------------------------------------------------------- values that belong together

/**
 * Merges groups of values that must come from the same file. Each group is one conflict. Returns the names of all
 * fields and items in these groups, so that they aren't merged separately.
 */
function mergeDependentValues(
  state: MergeState,
  sourceDelta: NodeChanges,
  targetDelta: NodeChanges,
  mergedFields: Fields,
  sourceRecord: NodeChange,
  keyedFields: ReadonlyMap<string, KeyedField>,
  isSkipped: (field: string) => boolean,
): Set<string> {
  const decided = new Set<string>()
  const changedBy = (role: MergeRole, change: NodeChanges) => {
    const isMeant = createIntentionalFieldFilter(state.tables[role], change)
    const fields = change.fields.flatMap(({ field }) => (isMeant(field) && !isSkipped(field) ? [field] : []))
    return new Set([...fields, ...change.items.map(({ field, itemKey }) => joinKeys(field, itemKey))])
  }
  const read = (record: object | undefined, name: string) => {
    const [field, itemKey] = splitUnitName(name)
    const value = readField(record, field)
    return itemKey === null ? value : (keyedFields.get(field)!.items(value).get(itemKey) ?? MISSING_VALUE)
  }
  const takeTheirs = (name: string) => {
    const [field, itemKey] = splitUnitName(name)
    const theirs = read(sourceRecord, name)
    if (itemKey === null) return setOrDeleteField(mergedFields, field, theirs)
    const items = keyedFields.get(field)!.items(readField(mergedFields, field))
    if (theirs === MISSING_VALUE) items.delete(itemKey)
    else items.set(itemKey, theirs)
    setOrDeleteField(mergedFields, field, keyedFields.get(field)!.rebuild(items, items.keys()))
  }
  const values = (name: string) => [read(mergedFields, name), read(sourceRecord, name)] as const
  const units = findDependentValueConflicts(
    changedBy('target', targetDelta),
    changedBy('source', sourceDelta),
    values,
  )
  for (const { names, told } of units) {
    const all =
      names.includes('textData') && isAutoNamedInBoth(mergedFields, sourceRecord) ? [...names, 'name'] : names
    for (const name of all) decided.add(name)
    const [field, itemKey] = splitUnitName(told)
    const item = itemKey === null ? ({ kind: 'field' } as const) : ({ kind: 'item', itemKey } as const)
    const [target, source] = values(told)
    const base = read(state.importRecord(state.base, sourceDelta.key), told)
    const pick = state.recordAndResolveConflict({
      ...item,
      guid: sourceDelta.key,
      field,
      base,
      target,
      source,
    })
    if (pick === 'source') for (const name of all) takeTheirs(name)
  }
  return decided
}

/**
 * Splits a name from a `DependentValues` into the field and the key of the item. The key is null if the name means the
 * whole field.
 */
function splitUnitName(name: string): readonly [field: string, itemKey: string | null] {
  const end = name.indexOf('#')
  return end < 0 ? [name, null] : [name.slice(0, end), name.slice(end + 1)]
}

// ---------------------------------------------------------------- fields

function mergeFields(
  state: MergeState,
  sourceDelta: NodeChanges,
  targetDelta: NodeChanges | undefined,
  mergedFields: Fields,
  sourceRecord: NodeChange,
  isSkipped: (field: string) => boolean,
) {
  const blob: BlobLookup = (index) => state.merged.blob(index)
  const changed = new Set(
    [...(targetDelta?.fields ?? []), ...(targetDelta?.items ?? [])].map(({ field }) => field),
  )
  const decided = new Set<string>()
  const isInBoth = changed.has('textData') && sourceDelta.fields.some(({ field }) => field === 'textData')
  if (isInBoth && !isSkipped('textData') && tryMergeText(state, sourceDelta, mergedFields, sourceRecord))
    for (const name of ['textData', ...(isAutoNamedInBoth(mergedFields, sourceRecord) ? ['name'] : [])])
      decided.add(name)
  for (const { field } of sourceDelta.fields) {
    if (field === 'parentIndex' || decided.has(field) || isSkipped(field)) continue
    const [mine, theirs] = [readField(mergedFields, field), readField(sourceRecord, field)]
    if (changed.has(field)) {
      if (isFieldEqual(field, mine, theirs, blob, blob, state.model)) continue
      if (!resolveFieldToSource(state, sourceDelta, targetDelta!, field, mine, theirs)) continue
    }
    setOrDeleteField(mergedFields, field, theirs)
  }
}

/**
 * Whether a text layer's name follows its text in both files. A name that a user typed is merged like any other field.
 */
const isAutoNamedInBoth = (here: NodeChange, there: NodeChange) => !!here.autoRename && !!there.autoRename

function mergeSeparateTextChanges(base: unknown, here: unknown, there: unknown): TextData | null {
  const texts = [base, here, there].filter((text) => text && text !== MISSING_VALUE) as TextData[]
  return texts.length === 3 ? mergeSeparateChanges(texts[0]!, texts[1]!, texts[2]!) : null
}

/** Merges a text that both files changed, if the changes are in different places. Returns false if they overlap. */
function tryMergeText(
  state: MergeState,
  { key }: NodeChanges,
  mergedFields: Fields,
  sourceRecord: NodeChange,
): boolean {
  const merged = mergeSeparateTextChanges(
    readField(state.importRecord(state.base, key), 'textData'),
    mergedFields.textData,
    sourceRecord.textData,
  )
  if (!merged) return false
  mergedFields.textData = merged
  if (isAutoNamedInBoth(mergedFields, sourceRecord))
    mergedFields.name = layerNameFromText(merged.characters ?? '') || mergedFields.name
  return true
}

/**
 * Decides which value a field gets if the two files gave it different values. Returns true for the source file's value.
 */
function resolveFieldToSource(
  state: MergeState,
  sourceDelta: NodeChanges,
  targetDelta: NodeChanges,
  field: string,
  targetValue: unknown,
  sourceValue: unknown,
): boolean {
  if (field === 'editInfo') return editTimeOf(sourceValue) > editTimeOf(targetValue)
  if (isPublishingField(field)) return state.sides.source === 'main'
  const isMeantHere = createIntentionalFieldFilter(state.tables.target, targetDelta)(field)
  if (!isMeantHere) return createIntentionalFieldFilter(state.tables.source, sourceDelta)(field)
  if (!createIntentionalFieldFilter(state.tables.source, sourceDelta)(field)) return false
  const old = state.importRecord(state.base, sourceDelta.key)
  const values = { base: readField(old, field), target: targetValue, source: sourceValue }
  return (
    state.recordAndResolveConflict({ kind: 'field', guid: sourceDelta.key, field, ...values }) === 'source'
  )
}

const editTimeOf = (value: unknown) =>
  value === MISSING_VALUE ? 0 : ((value as NodeChange['editInfo'])?.lastEditedAt ?? 0)

// ---------------------------------------------------------------- items

function mergeItems(
  state: MergeState,
  sourceDelta: NodeChanges,
  targetDelta: NodeChanges | undefined,
  mergedFields: Fields,
  sourceRecord: NodeChange,
  keyedFields: ReadonlyMap<string, KeyedField>,
  alreadyDecided: ReadonlySet<string>,
) {
  const byField = new Map<string, ItemChange[]>()
  for (const change of sourceDelta.items) {
    const known = byField.get(change.field)
    if (known) known.push(change)
    else byField.set(change.field, [change])
  }
  const blob: BlobLookup = (index) => state.merged.blob(index)
  for (const [field, changes] of byField) {
    const named = keyedFields.get(field)!
    const before = readField(mergedFields, field)
    const after = readField(sourceRecord, field)
    const [items, theirs] = [named.items(before), named.items(after)]
    const order = [...items.keys()]
    const ownItems = targetDelta?.items.filter((item) => item.field === field) ?? []
    const ownKeys = new Map(ownItems.map(({ itemKey, before }) => [itemKey, before]))
    const decided = resolveOverrideConflicts(state, sourceDelta, field, ownKeys, changes, items, theirs)
    let isReordered = false
    for (const { itemKey, before: old } of changes) {
      if (decided.has(itemKey) || alreadyDecided.has(joinKeys(field, itemKey))) continue
      if (itemKey === ITEM_ORDER_KEY) {
        isReordered = !ownKeys.has(ITEM_ORDER_KEY)
        continue
      }
      const [a, b] = [items, theirs].map((each) => (each.has(itemKey) ? each.get(itemKey) : MISSING_VALUE))
      if (ownKeys.has(itemKey)) {
        const isSame =
          a === b ||
          (a !== MISSING_VALUE && b !== MISSING_VALUE && named.itemEqual(itemKey, a, b, blob, blob))
        const words = !isSame && named.isText(itemKey) && mergeSeparateTextChanges(old, a, b)
        if (words) {
          items.set(itemKey, words)
          continue
        }
        const values = { base: old, target: a, source: b }
        const item = { kind: 'item', guid: sourceDelta.key, field, itemKey } as const
        if (isSame || state.recordAndResolveConflict({ ...item, ...values }) !== 'source') continue
      }
      if (b === MISSING_VALUE) items.delete(itemKey)
      else items.set(itemKey, b)
    }
    const ways = isReordered ? [[...theirs.keys()], order] : [order, [...theirs.keys()]]
    const sorted = named.ordered ? combineOrderedKeys(ways[0], ways[1]) : new Set(ways.flat())
    setOrDeleteField(mergedFields, field, named.rebuild(items, sorted))
  }
}

/** Matches the first part of an item's key, which identifies a layer inside an instance. */
export const INSTANCE_LAYER_KEY = /^symbolOverrides#[^#]*#/

/**
 * Does the same as `mergeDependentValues`, but for the layers inside an instance. Their fields are stored as items of
 * the instance, and the items' keys begin with the layer's path.
 */
function resolveOverrideConflicts(
  state: MergeState,
  { key: guid }: NodeChanges,
  field: string,
  targetChanges: ReadonlyMap<string, unknown>,
  sourceChanges: readonly ItemChange[],
  mergedItems: ItemsByKey,
  sourceItems: ItemsByKey,
): Set<string> {
  const decided = new Set<string>()
  if (field !== 'symbolData') return decided
  const before = new Map(sourceChanges.map(({ itemKey, before: old }) => [itemKey, old]))
  const namesIn = (keys: Iterable<string>, path: string) =>
    new Set([...keys].filter((key) => key.startsWith(path)).map((key) => key.slice(path.length)))
  const paths = new Set([...before.keys()].flatMap((key) => INSTANCE_LAYER_KEY.exec(key) ?? []))
  const valueIn = (all: ItemsByKey, key: string) => (all.has(key) ? all.get(key) : MISSING_VALUE)
  for (const path of paths) {
    const values = (name: string) =>
      [valueIn(mergedItems, path + name), valueIn(sourceItems, path + name)] as const
    for (const { names, told } of findDependentValueConflicts(
      namesIn(targetChanges.keys(), path),
      namesIn(before.keys(), path),
      values,
    )) {
      const itemKey = path + told
      const [target, source] = values(told)
      const base = (before.has(itemKey) ? before : targetChanges).get(itemKey)
      const pick = state.recordAndResolveConflict({
        kind: 'item',
        guid,
        field,
        itemKey,
        base,
        target,
        source,
      })
      for (const name of names) {
        decided.add(path + name)
        if (pick !== 'source') continue
        const value = valueIn(sourceItems, path + name)
        if (value === MISSING_VALUE) mergedItems.delete(path + name)
        else mergedItems.set(path + name, value)
      }
    }
  }
  return decided
}

/**
 * Combines two lists of keys. Keys that are only in the second list are inserted after the key that precedes them
 * there.
 */
function combineOrderedKeys(first: readonly string[], second: readonly string[]): string[] {
  const order = [...first]
  let at = -1
  for (const key of second) {
    const known = order.indexOf(key)
    if (known >= 0) at = known
    else order.splice(++at, 0, key)
  }
  return order
}
