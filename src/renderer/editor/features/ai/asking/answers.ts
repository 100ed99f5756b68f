import { isObject } from '../../../../../shared/json.ts'
import { truncateText, withoutHalfSurrogate } from '../../../../../shared/text/truncate.ts'
import { AnswerError } from '../failures.ts'

export const MAX_LAYER_NAME = 60

export const cleanName = (name: string): string =>
  truncateText(name.replace(/\s+/g, ' ').trim(), MAX_LAYER_NAME).trim()
const cleanText = (characters: string) => characters.replace(/\r\n?/g, '\n')

// ---------------------------------------------------------------- reading complete answers

function listEntries(json: unknown, name: string): unknown[] {
  const list = isObject(json) ? json[name] : undefined
  return Array.isArray(list) ? list : []
}

/** Returns the new names from a model's answer, by the ids of their layers. Throws if the answer isn't usable. */
export function parseLayerNames(json: unknown, requestedIds: readonly string[]): Map<string, string> {
  const asked = new Set(requestedIds)
  const names = new Map<string, string>()
  for (const entry of listEntries(json, 'names')) {
    if (!isObject(entry) || typeof entry.id !== 'string' || typeof entry.name !== 'string')
      throw new AnswerError('Each name needs an id and a name.')
    const name = cleanName(entry.name)
    if (asked.has(entry.id) && name) names.set(entry.id, name)
  }
  if (names.size === 0 && requestedIds.length > 0)
    throw new AnswerError('The answer renamed none of the layers.')
  return names
}

/**
 * Returns the new texts from a model's answer, by the ids of their layers. Throws if the answer isn't usable, or if
 * texts in one of the `distinctGroups` are equal. `usedTexts` returns the texts that other layers of a group already
 * have.
 */
export function parseLayerTexts(
  json: unknown,
  requestedIds: readonly string[],
  distinctGroups: readonly (readonly string[])[] = [],
  usedTexts: (group: number) => readonly string[] = () => [],
): Map<string, string> {
  const asked = new Set(requestedIds)
  const texts = new Map<string, string>()
  for (const entry of listEntries(json, 'texts')) {
    if (!isObject(entry) || typeof entry.id !== 'string' || typeof entry.characters !== 'string')
      throw new AnswerError('Each text needs an id and its characters.')
    if (asked.has(entry.id)) texts.set(entry.id, cleanText(entry.characters))
  }
  if (texts.size === 0 && requestedIds.length > 0)
    throw new AnswerError('The answer changed none of the texts.')
  for (const [i, group] of distinctGroups.entries()) {
    const values = [...usedTexts(i), ...group.flatMap((id) => texts.get(id) ?? [])]
    if (new Set(values).size < values.length) throw new AnswerError('Repeated layers got the same text.')
  }
  return texts
}

// ---------------------------------------------------------------- reading answers while they are arriving

const JSON_STRING = String.raw`"(?:[^"\\]|\\.)*"`
const COMPLETE_NAME = new RegExp(
  String.raw`\{\s*"id"\s*:\s*(${JSON_STRING})\s*,\s*"name"\s*:\s*(${JSON_STRING})\s*\}`,
  'gs',
)
const TEXT_START = new RegExp(String.raw`\{\s*"id"\s*:\s*(${JSON_STRING})\s*,\s*"characters"\s*:\s*"`, 'gs')

function parseJsonStringOrNull(literal: string): string | null {
  try {
    return JSON.parse(literal) as string
  } catch {
    return null
  }
}

/** Returns the names that are already complete in a partially received answer. */
export function parsePartialNames(raw: string, requestedIds: readonly string[]): Map<string, string> {
  const asked = new Set(requestedIds)
  const names = new Map<string, string>()
  for (const [, id, name] of raw.matchAll(COMPLETE_NAME)) {
    const [layer, called] = [parseJsonStringOrNull(id!), cleanName(parseJsonStringOrNull(name!) ?? '')]
    if (layer !== null && asked.has(layer) && called) names.set(layer, called)
  }
  return names
}

/**
 * How many characters at the end of a partial text may have to be dropped, because they are an incomplete escape
 * sequence such as "\u00e7".
 */
const MAX_DROPPED_CHARACTERS = 5

/** Returns the texts from a partially received answer. The last text may be incomplete. */
export function parsePartialTexts(raw: string, requestedIds: readonly string[]): Map<string, string> {
  const asked = new Set(requestedIds)
  const texts = new Map<string, string>()
  for (const match of raw.matchAll(TEXT_START)) {
    const id = parseJsonStringOrNull(match[1]!)
    if (id === null || !asked.has(id)) continue
    const from = match.index + match[0].length
    let end = from
    while (end < raw.length && raw[end] !== '"') end += raw[end] === '\\' ? 2 : 1
    if (end < raw.length) {
      const text = parseJsonStringOrNull(`"${raw.slice(from, end)}"`)
      if (text !== null) texts.set(id, cleanText(text))
      continue
    }
    for (let dropped = 0; dropped <= MAX_DROPPED_CHARACTERS && from + dropped <= raw.length; dropped++) {
      const text = parseJsonStringOrNull(`"${raw.slice(from, raw.length - dropped)}"`)
      if (text === null) continue
      // drop a character of which only the first half has arrived, and a "\r" whose "\n" may still follow
      const begun = cleanText(withoutHalfSurrogate(text).replace(/\r$/, ''))
      // a layer keeps its old text until the first character of the new one has arrived
      if (begun) texts.set(id, begun)
      break
    }
  }
  return texts
}
