import { isObject } from '../../../../../shared/json.ts'
import { clip, wholeEnd } from '../../../../../shared/text/clip.ts'
import { AnswerError } from '../failures.ts'

export const MAX_LAYER_NAME = 60

export const cleanName = (name: string): string =>
  clip(name.replace(/\s+/g, ' ').trim(), MAX_LAYER_NAME).trim()
const cleanText = (characters: string) => characters.replace(/\r\n?/g, '\n')

// ---------------------------------------------------------------- whole answers

function entries(json: unknown, name: string): unknown[] {
  const list = isObject(json) ? json[name] : undefined
  return Array.isArray(list) ? list : []
}

/** Names by layer. */
export function readRename(json: unknown, ids: readonly string[]): Map<string, string> {
  const asked = new Set(ids)
  const names = new Map<string, string>()
  for (const entry of entries(json, 'names')) {
    if (!isObject(entry) || typeof entry.id !== 'string' || typeof entry.name !== 'string')
      throw new AnswerError('Each name needs an id and a name.')
    const name = cleanName(entry.name)
    if (asked.has(entry.id) && name) names.set(entry.id, name)
  }
  if (names.size === 0 && ids.length > 0) throw new AnswerError('The answer renamed none of the layers.')
  return names
}

/** Texts by layer. `groups`: layers that must say different things; `taken`: what others of them say already. */
export function readTexts(
  json: unknown,
  ids: readonly string[],
  groups: readonly (readonly string[])[] = [],
  taken: (group: number) => readonly string[] = () => [],
): Map<string, string> {
  const asked = new Set(ids)
  const texts = new Map<string, string>()
  for (const entry of entries(json, 'texts')) {
    if (!isObject(entry) || typeof entry.id !== 'string' || typeof entry.characters !== 'string')
      throw new AnswerError('Each text needs an id and its characters.')
    if (asked.has(entry.id)) texts.set(entry.id, cleanText(entry.characters))
  }
  if (texts.size === 0 && ids.length > 0) throw new AnswerError('The answer changed none of the texts.')
  for (const [i, group] of groups.entries()) {
    const values = [...taken(i), ...group.flatMap((id) => texts.get(id) ?? [])]
    if (new Set(values).size < values.length) throw new AnswerError('Repeated layers got the same text.')
  }
  return texts
}

// ---------------------------------------------------------------- answers that are still being written

const STRING = String.raw`"(?:[^"\\]|\\.)*"`
const NAMED = new RegExp(String.raw`\{\s*"id"\s*:\s*(${STRING})\s*,\s*"name"\s*:\s*(${STRING})\s*\}`, 'gs')
const TEXT_BEGUN = new RegExp(String.raw`\{\s*"id"\s*:\s*(${STRING})\s*,\s*"characters"\s*:\s*"`, 'gs')

function decoded(literal: string): string | null {
  try {
    return JSON.parse(literal) as string
  } catch {
    return null
  }
}

/** The names that are whole by now. */
export function readNamesSoFar(raw: string, ids: readonly string[]): Map<string, string> {
  const asked = new Set(ids)
  const names = new Map<string, string>()
  for (const [, id, name] of raw.matchAll(NAMED)) {
    const [layer, called] = [decoded(id!), cleanName(decoded(name!) ?? '')]
    if (layer !== null && asked.has(layer) && called) names.set(layer, called)
  }
  return names
}

/** An escape such as "\u00e7" may have come by half. */
const LONGEST_CUT = 5

/** The texts as far as they have come. */
export function readTextsSoFar(raw: string, ids: readonly string[]): Map<string, string> {
  const asked = new Set(ids)
  const texts = new Map<string, string>()
  for (const match of raw.matchAll(TEXT_BEGUN)) {
    const id = decoded(match[1]!)
    if (id === null || !asked.has(id)) continue
    const from = match.index + match[0].length
    let end = from
    while (end < raw.length && raw[end] !== '"') end += raw[end] === '\\' ? 2 : 1
    if (end < raw.length) {
      const text = decoded(`"${raw.slice(from, end)}"`)
      if (text !== null) texts.set(id, cleanText(text))
      continue
    }
    for (let dropped = 0; dropped <= LONGEST_CUT && from + dropped <= raw.length; dropped++) {
      const text = decoded(`"${raw.slice(from, raw.length - dropped)}"`)
      if (text === null) continue
      // the other half of a sign is on its way, and so may be the "\n" of a "\r\n"
      const begun = cleanText(wholeEnd(text).replace(/\r$/, ''))
      // a layer isn't emptied before its first letter is there
      if (begun) texts.set(id, begun)
      break
    }
  }
  return texts
}
