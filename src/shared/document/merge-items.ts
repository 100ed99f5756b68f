/**
 * Merges two people's changes of the same field item by item, for example the entries of a list. The store, the editors
 * and undo use the same functions, so that all get the same result.
 */
import {
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  MODEL,
  type NodeChange,
  type TextBase,
  type TextData,
} from '../schema/index.ts'
import { formerMergeRuleFor } from '../text/former-merge.ts'
import { mergeResentText, mergeText } from '../text/merge-text.ts'
import { layerNameFromText } from '../text/truncate.ts'
import { isRepeatedChange } from './merge-flags.ts'
import { joinKeys, type MergeShape, mergeShapeOf, type PartsByKey, TEXT_SHAPE } from './merge-rules.ts'
import { deepEqual } from './schema-values.ts'

/**
 * Returns the keys of the items that differ between two values of a field, or null if the field isn't merged item by
 * item.
 */
export function changedItemKeys(field: string, before: unknown, after: unknown): string[] | null {
  const top = mergeShapeOf(field)
  if (!top) return null
  const keys: string[] = []
  const compare = (shape: MergeShape | undefined, a: unknown, b: unknown, at: string) => {
    if (a === b) return
    if (!shape || shape === TEXT_SHAPE) return void (deepEqual(a, b) || keys.push(at))
    const [old, own] = [shape.split(a), shape.split(b)]
    for (const key of new Set([...old.keys(), ...own.keys()])) {
      const [was, is] = [old.get(key), own.get(key)]
      // in JSON records null is a value, so adding or removing it is a change
      if (was == null && is == null && old.has(key) !== own.has(key)) keys.push(joinKeys(at, key))
      else compare(shape.inner(key), was, is, joinKeys(at, key))
    }
  }
  compare(top, before, after, '')
  return keys
}

/**
 * Whether `keys` also contains parts of this item. Changes in stored journals may list an item as well as its parts,
 * although only these parts were changed.
 */
export const hasChangedParts = (item: string, keys: readonly string[]): boolean =>
  keys.some((key) => key.startsWith(`${item}#`))

/**
 * Returns the previous texts of changed items. `before` is the previous value of the field, and `changedKeys` are the
 * keys of the changed items, some of which are texts.
 */
export function previousTexts(field: string, before: unknown, changedKeys: readonly string[]): TextBase[] {
  const top = mergeShapeOf(field)
  const texts: TextBase[] = []
  const look = (shape: MergeShape | undefined, value: unknown, at: string) => {
    if (shape === TEXT_SHAPE) {
      // a layer without `textData` has an empty text, but an override without it shows the component's text
      if ((value || !at) && changedKeys.includes(at)) texts.push({ key: at, data: (value ?? {}) as TextData })
    } else if (shape && changedKeys.some((key) => !at || key.startsWith(`${at}#`)))
      for (const [key, part] of shape.split(value)) look(shape.inner(key), part, joinKeys(at, key))
  }
  look(top, before, '')
  return texts
}

/** Returns one text in a field's value. `key` is the key of the item. */
export const textAt = (field: string, value: unknown, key: string): TextData | undefined =>
  previousTexts(field, value, [key])[0]?.data

/** Returns a field's value in which the existing item with this key is replaced by `item`. */
export function replaceItemAt(field: string, value: unknown, key: string, item: unknown): unknown {
  const set = (shape: MergeShape | undefined, part: unknown, at: string): unknown => {
    if (at === key) return item
    if (!shape || (at && !key.startsWith(`${at}#`))) return part
    const parts = [...shape.split(part)].map(([name, each]) => [
      name,
      set(shape.inner(name), each, joinKeys(at, name)),
    ])
    return shape.join(new Map(parts as [string, unknown][]), part)
  }
  return set(mergeShapeOf(field), value, '')
}

/** Returns the item with this key in a field's value. */
export function itemAt(field: string, value: unknown, key: string): unknown {
  const look = (shape: MergeShape | undefined, part: unknown, at: string): unknown => {
    if (at === key) return part
    for (const [name, each] of shape?.split(part) ?? []) {
      const own = joinKeys(at, name)
      if (own === key || key.startsWith(`${own}#`)) return look(shape!.inner(name), each, own)
    }
    return undefined
  }
  return look(mergeShapeOf(field), value, '')
}

/**
 * Returns a layer's name after its text was merged with another client's. Text layers are named after their text, and a
 * client that edits the text sends the name with it. If the change's `name` came from its text (`sentText`), it is
 * replaced by one from the merged `mergedText`.
 */
export function nameAfterTextMerge(
  name: string,
  sentText: TextData | undefined,
  mergedText: TextData | undefined,
): string {
  const isOfText = name === layerNameFromText(sentText?.characters ?? '')
  return (isOfText && layerNameFromText(mergedText?.characters ?? '')) || name
}

/**
 * Compares two keys so that the numbers in them are sorted by value. Newer items have higher numbers in their ids, so
 * older items come first.
 */
function compareKeysNumerically(a: string, b: string): number {
  const [x, y] = [a, b].map((key) => key.replace(/\d+/g, (digits) => digits.padStart(12, '0'))) as [
    string,
    string,
  ]
  return x < y ? -1 : x > y ? 1 : a < b ? -1 : 1
}

function haveSameOrder(a: PartsByKey, b: PartsByKey): boolean {
  const keys = b.keys()
  return a.size === b.size && [...a.keys()].every((key) => key === keys.next().value)
}

/**
 * Merges two values of a field. The result is `current`, but items with these `keys` are taken from `incoming`. With
 * `keysAreExcluded`, all items except these are taken from `incoming`. If `baseTexts` contains the common earlier
 * version of a text, the characters of both texts are merged.
 */
export function mergeItems(
  field: string,
  current: unknown,
  incoming: unknown,
  keys: readonly string[],
  keysAreExcluded = false,
  baseTexts: readonly TextBase[] = [],
  mergeTexts = mergeText,
): unknown {
  const top = mergeShapeOf(field)
  if (!top) return incoming
  const named = new Set(keys)
  const merge = (shape: MergeShape | undefined, a: unknown, b: unknown, at: string): unknown => {
    if (!shape || shape === TEXT_SHAPE) {
      if (named.has(at) === keysAreExcluded) return a
      const base = shape && (a || !at) && b && baseTexts.find(({ key = '' }) => key === at)?.data
      return base ? mergeTexts<TextData>(base, a ?? {}, b) : b
    }
    if (at && named.has(at) && !hasChangedParts(at, keys)) return keysAreExcluded ? a : b
    const [held, given] = [shape.split(a), shape.split(b)]
    const parts: PartsByKey = new Map()
    const all = new Set([...given.keys(), ...held.keys()])
    // If items were added or removed, all are sorted by key. So every client gets the same order, no matter in which
    // order the changes arrived.
    const isSame = shape.isLoose
      ? haveSameOrder(held, given)
      : all.size === given.size && all.size === held.size
    for (const key of isSame ? all : [...all].sort(compareKeysNumerically)) {
      const part = merge(shape.inner(key), held.get(key), given.get(key), joinKeys(at, key))
      if (part !== undefined) parts.set(key, part)
    }
    const [name, text] = [parts.get('name'), parts.get('textData')]
    if (
      typeof name === 'string' &&
      name === given.get('name') &&
      named.has(joinKeys(at, 'textData')) !== keysAreExcluded
    )
      parts.set('name', nameAfterTextMerge(name, given.get('textData') as TextData, text as TextData))
    // if all merged items are the same as in `b`, return `b` itself, so that the order of its items is kept
    const isAsGiven = shape.isLoose
      ? parts.size > 0 && haveSameOrder(parts, given)
      : parts.size === given.size
    if (isAsGiven && [...parts].every(([key, part]) => deepEqual(part, given.get(key)))) return b
    return parts.size > 0 ? shape.join(parts, b ?? a) : undefined
  }
  return merge(top, current, incoming, '')
}

/**
 * Returns the function that merges the texts of a message with other changes. Messages from former builds are merged by
 * the rules of those builds.
 */
export const textMergerFor = (message: Message, texts: readonly TextBase[] = []): typeof mergeText =>
  formerMergeRuleFor(texts, isRepeatedChange(message)) ??
  (isRepeatedChange(message) ? mergeResentText : mergeText)

/** Groups a message's `itemChanges` by layer. */
export function itemChangesByNode({ itemChanges = [] }: Message): Map<GuidText, ItemChange[]> {
  const found = new Map<GuidText, ItemChange[]>()
  for (const each of itemChanges) {
    const key = each.guid && guidKey(each.guid)
    if (key) found.set(key, [...(found.get(key) ?? []), each])
  }
  return found
}

/**
 * Returns a function that prepares a message's changes for being applied. If a change concerns only some items of a
 * field, the function fills in the other items from the layer's current record.
 */
export function createItemMerger(message: Message): (held: NodeChange, change: NodeChange) => NodeChange {
  if (!message.itemChanges?.length) return (_, change) => change
  const byNode = itemChangesByNode(message)
  const { byName } = MODEL.definition('NodeChange')
  return (held, change) => {
    let result = change
    for (const { field = '', keys = [], others, texts } of byNode.get(guidKey(change.guid!)) ?? []) {
      const id = byName.get(field)?.value
      const given = change[field as keyof NodeChange]
      if (id === undefined || (given == null && !change.clearedFields?.includes(id))) continue
      const value = mergeItems(
        field,
        held[field as keyof NodeChange],
        given,
        keys,
        others,
        texts,
        textMergerFor(message, texts),
      )
      if (value === given) continue
      const cleared = (result.clearedFields ?? []).filter((each) => each !== id)
      result = { ...result, [field]: value, clearedFields: value === undefined ? [...cleared, id] : cleared }
    }
    const { name, textData } = change
    if (name && textData !== result.textData)
      result.name = nameAfterTextMerge(name, textData, result.textData)
    return result
  }
}
