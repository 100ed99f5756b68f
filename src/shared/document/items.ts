/** What two people do to the items of one field, done to both: the store, every editor and undo merge by the one rule here. */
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
import { nameOf } from '../text/clip.ts'
import { formerMerger } from '../text/former-merge.ts'
import { mergeRepeated, mergeText } from '../text/merge-text.ts'
import { isRepeat } from './intents.ts'
import { type Parts, type Shape, shapeOf, TEXT, within } from './lists.ts'
import { sameValue } from './values.ts'

/** The keys of the items that differ between two values of a field; null for a field without items. */
export function changedItems(field: string, before: unknown, after: unknown): string[] | null {
  const top = shapeOf(field)
  if (!top) return null
  const keys: string[] = []
  const compare = (shape: Shape | undefined, a: unknown, b: unknown, at: string) => {
    if (a === b) return
    if (!shape || shape === TEXT) return void (sameValue(a, b) || keys.push(at))
    const [old, own] = [shape.split(a), shape.split(b)]
    for (const key of new Set([...old.keys(), ...own.keys()])) {
      const [was, is] = [old.get(key), own.get(key)]
      // in a record of JSON null is a value, which comes and goes like others
      if (was == null && is == null && old.has(key) !== own.has(key)) keys.push(within(at, key))
      else compare(shape.inner(key), was, is, within(at, key))
    }
  }
  compare(top, before, after, '')
  return keys
}

/** Changes in journals may name an item as a whole: alone where it had no parts yet, or beside those that are meant. */
export const isInParts = (item: string, keys: readonly string[]): boolean =>
  keys.some((key) => key.startsWith(`${item}#`))

/** Of a field's changed items those that are texts, as they were. */
export function textsBefore(field: string, before: unknown, keys: readonly string[]): TextBase[] {
  const top = shapeOf(field)
  const texts: TextBase[] = []
  const look = (shape: Shape | undefined, value: unknown, at: string) => {
    if (shape === TEXT) {
      // a layer without a text has an empty one, while an instance shows what its component says
      if ((value || !at) && keys.includes(at)) texts.push({ key: at, data: (value ?? {}) as TextData })
    } else if (shape && keys.some((key) => !at || key.startsWith(`${at}#`)))
      for (const [key, part] of shape.split(value)) look(shape.inner(key), part, within(at, key))
  }
  look(top, before, '')
  return texts
}

/** One text of a field; its key is the item's. */
export const textAt = (field: string, value: unknown, key: string): TextData | undefined =>
  textsBefore(field, value, [key])[0]?.data

/** A field's value with another item in the place of one that it has. */
export function withItemAt(field: string, value: unknown, key: string, item: unknown): unknown {
  const set = (shape: Shape | undefined, part: unknown, at: string): unknown => {
    if (at === key) return item
    if (!shape || (at && !key.startsWith(`${at}#`))) return part
    const parts = [...shape.split(part)].map(([name, each]) => [
      name,
      set(shape.inner(name), each, within(at, name)),
    ])
    return shape.join(new Map(parts as [string, unknown][]), part)
  }
  return set(shapeOf(field), value, '')
}

export function itemAt(field: string, value: unknown, key: string): unknown {
  const look = (shape: Shape | undefined, part: unknown, at: string): unknown => {
    if (at === key) return part
    for (const [name, each] of shape?.split(part) ?? []) {
      const own = within(at, name)
      if (own === key || key.startsWith(`${own}#`)) return look(shape!.inner(name), each, own)
    }
    return undefined
  }
  return look(shapeOf(field), value, '')
}

/**
 * What a layer is called when merging made `text` of the one that a change gave it. Whoever types sends a name made of
 * their own letters alone.
 */
export function nameOfMerged(name: string, given: TextData | undefined, text: TextData | undefined): string {
  const isOfText = name === nameOf(given?.characters ?? '')
  return (isOfText && nameOf(text?.characters ?? '')) || name
}

/** What is named by a number that counts up comes in the order in which it was made. */
function byAge(a: string, b: string): number {
  const [x, y] = [a, b].map((key) => key.replace(/\d+/g, (digits) => digits.padStart(12, '0'))) as [
    string,
    string,
  ]
  return x < y ? -1 : x > y ? 1 : a < b ? -1 : 1
}

function isInOrder(a: Parts, b: Parts): boolean {
  const keys = b.keys()
  return a.size === b.size && [...a.keys()].every((key) => key === keys.next().value)
}

/**
 * A field's value with some items (or all `others`) as another value has them, or lacks them. Of `texts` it is known
 * what the other value began with: their letters are merged.
 */
export function withItems(
  field: string,
  now: unknown,
  from: unknown,
  keys: readonly string[],
  others = false,
  texts: readonly TextBase[] = [],
  mergeTexts = mergeText,
): unknown {
  const top = shapeOf(field)
  if (!top) return from
  const named = new Set(keys)
  const merge = (shape: Shape | undefined, a: unknown, b: unknown, at: string): unknown => {
    if (!shape || shape === TEXT) {
      if (named.has(at) === others) return a
      const base = shape && (a || !at) && b && texts.find(({ key = '' }) => key === at)?.data
      return base ? mergeTexts<TextData>(base, a ?? {}, b) : b
    }
    if (at && named.has(at) && !isInParts(at, keys)) return others ? a : b
    const [held, given] = [shape.split(a), shape.split(b)]
    const parts: Parts = new Map()
    const all = new Set([...given.keys(), ...held.keys()])
    // where some came or went, whatever was first and with which others, all copies end in one order
    const isSame = shape.isLoose ? isInOrder(held, given) : all.size === given.size && all.size === held.size
    for (const key of isSame ? all : [...all].sort(byAge)) {
      const part = merge(shape.inner(key), held.get(key), given.get(key), within(at, key))
      if (part !== undefined) parts.set(key, part)
    }
    const [name, text] = [parts.get('name'), parts.get('textData')]
    if (
      typeof name === 'string' &&
      name === given.get('name') &&
      named.has(within(at, 'textData')) !== others
    )
      parts.set('name', nameOfMerged(name, given.get('textData') as TextData, text as TextData))
    // with nobody in between the value counts as it comes, in its order
    const isAsGiven = shape.isLoose ? parts.size > 0 && isInOrder(parts, given) : parts.size === given.size
    if (isAsGiven && [...parts].every(([key, part]) => sameValue(part, given.get(key)))) return b
    return parts.size > 0 ? shape.join(parts, b ?? a) : undefined
  }
  return merge(top, now, from, '')
}

/** How the texts of a change are merged with what others wrote. */
export const mergerOf = (message: Message, texts: readonly TextBase[] = []): typeof mergeText =>
  formerMerger(texts, isRepeat(message)) ?? (isRepeat(message) ? mergeRepeated : mergeText)

export function itemChangesByNode({ itemChanges = [] }: Message): Map<GuidText, ItemChange[]> {
  const found = new Map<GuidText, ItemChange[]>()
  for (const each of itemChanges) {
    const key = each.guid && guidKey(each.guid)
    if (key) found.set(key, [...(found.get(key) ?? []), each])
  }
  return found
}

/** For applying a message: gives each of its changes the items of the record at hand that it doesn't mean. */
export function itemMerger(message: Message): (held: NodeChange, change: NodeChange) => NodeChange {
  if (!message.itemChanges?.length) return (_, change) => change
  const byNode = itemChangesByNode(message)
  const { byName } = MODEL.def('NodeChange')
  return (held, change) => {
    let result = change
    for (const { field = '', keys = [], others, texts } of byNode.get(guidKey(change.guid!)) ?? []) {
      const id = byName.get(field)?.value
      const given = change[field as keyof NodeChange]
      if (id === undefined || (given == null && !change.clearedFields?.includes(id))) continue
      const value = withItems(
        field,
        held[field as keyof NodeChange],
        given,
        keys,
        others,
        texts,
        mergerOf(message, texts),
      )
      if (value === given) continue
      const cleared = (result.clearedFields ?? []).filter((each) => each !== id)
      result = { ...result, [field]: value, clearedFields: value === undefined ? [...cleared, id] : cleared }
    }
    const { name, textData } = change
    if (name && textData !== result.textData) result.name = nameOfMerged(name, textData, result.textData)
    return result
  }
}
