/**
 * Functions that change the characters of a text and the styles of its parts. The canvas, the design panel, plugins and
 * agents all use them. They accept stored records and the layers that pages read.
 */

/** A style that some characters of a text have. `characterStyleIDs` refers to it by its `styleID`. */
interface StyleEntry {
  styleID?: number
}

interface ParagraphSettings {
  lineType?: string
  indentationLevel?: number
  isFirstLineOfList?: boolean
  listStartOffset?: number
}
export interface StyledText<
  E extends StyleEntry = StyleEntry,
  L extends ParagraphSettings = ParagraphSettings,
> {
  characters?: string
  characterStyleIDs?: number[]
  styleOverrideTable?: E[]
  lines?: L[]
}

/**
 * Returns the style id for characters that are inserted in place of a range. They get the style of the first replaced
 * character. If none are replaced, they get the style of the character before them or, at the beginning of a paragraph,
 * after them.
 */
export function styleIdForInsertion(
  { characters = '', characterStyleIDs: ids }: StyledText,
  from: number,
  to: number,
) {
  const begins = from === 0 || (characters[from - 1] === '\n' && from < characters.length)
  return ids?.[from === to && !begins ? from - 1 : from] ?? 0
}

/**
 * Returns the layer with the properties that its characters have, if all of them have the same style. The layer's own
 * properties aren't visible then. Otherwise returns the same layer.
 */
export function withCommonCharacterStyle<Node extends object>(node: Node): Node {
  const { textData = {} } = node as { textData?: StyledText }
  const { characters, characterStyleIDs: ids, styleOverrideTable: table } = textData
  const id = ids?.[0]
  if (!id || !characters || ids.length < characters.length || ids.some((each) => each !== id)) return node
  const { styleID: _, ...style } = table?.find(({ styleID }) => styleID === id) ?? {}
  return { ...node, ...style }
}

/**
 * Replaces a range of characters. Paragraphs keep their settings, and a new paragraph gets those of the one in which it
 * was created.
 */
export function replaceTextRange<T extends StyledText>(data: T, from: number, to: number, insert: string): T {
  const old = data.characters ?? ''
  const characters = old.slice(0, from) + insert + old.slice(to)
  const next: T = { ...data, characters }
  const ids = data.characterStyleIDs
  if (ids?.length) {
    const idAt = (i: number) => ids[i] ?? 0
    const own = styleIdForInsertion(data, from, to)
    const all = Array.from({ length: characters.length }, (_, i) =>
      i < from ? idAt(i) : i < from + insert.length ? own : idAt(i - insert.length + to - from),
    )
    next.characterStyleIDs = all.some((id) => id !== 0) ? all : []
    if (data.styleOverrideTable) next.styleOverrideTable = usedStyleEntries(data.styleOverrideTable, all)
  }
  if (data.lines?.length) next.lines = replaceParagraphSettings(data.lines, old, from, to, insert)
  return next
}

/**
 * Replaces the whole text. All characters get the style of the first one, and each paragraph the settings of the old
 * paragraph at its position.
 */
export function replaceWholeText<T extends StyledText>(data: T, characters: string): T {
  const first = data.characterStyleIDs?.[0] ?? 0
  const ids = first === 0 ? [] : Array.from({ length: characters.length }, () => first)
  const next: T = { ...data, characters, characterStyleIDs: ids }
  if (data.styleOverrideTable) next.styleOverrideTable = usedStyleEntries(data.styleOverrideTable, ids)
  return fitStyleListsToText(next)
}

/**
 * Adapts the lists of styles and paragraph settings to the length of the text. Removes surplus entries, and adds
 * settings for paragraphs that have none.
 */
export function fitStyleListsToText<T extends StyledText>(data: T): T {
  const characters = data.characters ?? ''
  const { characterStyleIDs: ids, lines } = data
  const count = countParagraphs(characters)
  const next: T = { ...data }
  if (ids && ids.length > characters.length) next.characterStyleIDs = ids.slice(0, characters.length)
  if (next.characterStyleIDs?.every((id) => id === 0)) next.characterStyleIDs = []
  if (lines?.length && lines.length !== count) next.lines = fitParagraphSettings(lines, count)
  return next
}

/** Changes a text to `characters` by replacing only the part that differs. The rest keeps its styles. */
export function replaceChangedCharacters<T extends StyledText>(data: T, characters: string): T {
  const old = data.characters ?? ''
  const { from, to, end } = findDifference(old, characters)
  return replaceTextRange(data, from, to, characters.slice(from, end))
}

/** Returns the part in which two texts differ: [from, to) in the old text became [from, end) in the new one. */
export function findDifference(oldText: string, newText: string): { from: number; to: number; end: number } {
  const most = Math.min(oldText.length, newText.length)
  let from = 0
  while (
    from + CHARACTERS_PER_COMPARISON <= most &&
    oldText.slice(from, from + CHARACTERS_PER_COMPARISON) ===
      newText.slice(from, from + CHARACTERS_PER_COMPARISON)
  )
    from += CHARACTERS_PER_COMPARISON
  while (from < most && oldText[from] === newText[from]) from++
  // never split a surrogate pair
  if (from > 0 && isHighSurrogate(oldText.charCodeAt(from - 1))) from--
  let tail = 0
  const last = (text: string) =>
    text.slice(text.length - tail - CHARACTERS_PER_COMPARISON, text.length - tail)
  while (tail + CHARACTERS_PER_COMPARISON <= most - from && last(oldText) === last(newText))
    tail += CHARACTERS_PER_COMPARISON
  while (tail < most - from && oldText[oldText.length - 1 - tail] === newText[newText.length - 1 - tail])
    tail++
  if (tail > 0 && isLowSurrogate(oldText.charCodeAt(oldText.length - tail))) tail--
  return { from, to: oldText.length - tail, end: newText.length - tail }
}

/** How many characters are compared at a time. This is many times faster than comparing them one by one. */
const CHARACTERS_PER_COMPARISON = 512

export const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit < 0xdc00
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit < 0xe000

export const countParagraphs = (characters: string): number => {
  let count = 1
  for (let at = characters.indexOf('\n'); at >= 0; at = characters.indexOf('\n', at + 1)) count++
  return count
}

/** Returns the settings of `count` paragraphs. Missing ones are copied from the last paragraph. */
export function fitParagraphSettings<L extends ParagraphSettings>(lines: readonly L[], count: number): L[] {
  const last = lines[lines.length - 1]
  return Array.from({ length: count }, (_, i) => lines[i] ?? continueParagraph(last))
}

const continueParagraph = <L extends ParagraphSettings>(line: L): L =>
  line.isFirstLineOfList ? { ...line, isFirstLineOfList: false } : line

function replaceParagraphSettings<L extends ParagraphSettings>(
  lines: L[],
  oldText: string,
  from: number,
  to: number,
  insert: string,
): L[] {
  const all = fitParagraphSettings(lines, countParagraphs(oldText))
  const first = countParagraphs(oldText.slice(0, from)) - 1
  const last = first + countParagraphs(oldText.slice(from, to)) - 1
  // if a whole paragraph is deleted with its line feed, the next paragraph keeps its settings
  const emptied = !insert && last > first && (from === 0 || oldText[from - 1] === '\n')
  const kept = emptied ? all[last] : all[first]
  const added = countParagraphs(insert) - 1
  const fresh = Array.from({ length: added }, () => continueParagraph(kept))
  return [...all.slice(0, first), kept, ...fresh, ...all.slice(last + 1)]
}

function usedStyleEntries<E extends StyleEntry>(table: readonly E[], ids: readonly number[]): E[] {
  const used = new Set(ids)
  return table.filter(({ styleID }) => styleID && used.has(styleID))
}

/**
 * Sets style properties for a range of characters. `undefined` removes a property.
 * Also cleans up the table of styles: equal styles share an entry, and unused entries and values equal to the layer's
 * own are removed.
 */
export function styleTextRange<E extends StyleEntry, T extends StyledText<E>>(
  data: T,
  layer: Readonly<Record<string, unknown>>,
  from: number,
  to: number,
  fields: Readonly<Record<string, unknown>>,
): T {
  return styleCharacters<E, T>(data, layer, from, to, () => fields)
}

/**
 * Does the same as `styleTextRange`, but with separate properties for each character. If `fieldsAt` returns the same
 * object for several characters, it is processed only once.
 */
export function styleCharacters<E extends StyleEntry, T extends StyledText<E>>(
  data: T,
  layer: Readonly<Record<string, unknown>>,
  from: number,
  to: number,
  fieldsAt: (index: number) => Readonly<Record<string, unknown>>,
): T {
  const length = (data.characters ?? '').length
  const ids = Array.from({ length }, (_, i) => data.characterStyleIDs?.[i] ?? 0)
  const table = [...(data.styleOverrideTable ?? [])] as (StyleEntry & Record<string, unknown>)[]
  const known = new Map<object, Map<number, number>>()
  for (let i = Math.max(0, from); i < Math.min(to, length); i++) {
    const fields = fieldsAt(i)
    let moved = known.get(fields)
    if (!moved) known.set(fields, (moved = new Map()))
    let next = moved.get(ids[i])
    if (next === undefined) {
      const entry = table.find(({ styleID }) => styleID === ids[i])
      moved.set(ids[i], (next = findOrAddStyleId(table, layer, { ...entry, ...fields })))
    }
    ids[i] = next
  }
  const styled = ids.some((id) => id !== 0)
  return {
    ...data,
    characterStyleIDs: styled ? ids : [],
    styleOverrideTable: usedStyleEntries(table, ids) as unknown as E[],
  }
}

/**
 * Returns the id of the style with exactly these properties, and creates it if necessary. Returns 0 if all of them
 * equal the layer's own.
 */
function findOrAddStyleId(
  table: (StyleEntry & Record<string, unknown>)[],
  layer: Readonly<Record<string, unknown>>,
  fields: Record<string, unknown>,
): number {
  const own: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(fields))
    if (field !== 'styleID' && value != null && !isSameValue(value, layer[field])) own[field] = value
  if (!Object.keys(own).length) return 0
  const known = table.find(({ styleID, ...rest }) => styleID && isSameValue(rest, own))
  if (known) return known.styleID as number
  const styleID = 1 + Math.max(0, ...table.map((entry) => entry.styleID ?? 0))
  table.push({ styleID, ...own })
  return styleID
}

function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const [keysA, keysB] = [Object.keys(a), Object.keys(b)]
  return (
    keysA.length === keysB.length &&
    keysA.every((key) =>
      isSameValue((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]),
    )
  )
}

/** Removes properties from all styles in a text, so that the layer's own values become visible. */
export function removeStyleFields<E extends StyleEntry, T extends StyledText<E>>(
  data: T,
  fields: readonly string[],
): T {
  if (!data.styleOverrideTable?.length) return data
  const cleared = Object.fromEntries(fields.map((field) => [field, undefined]))
  return styleTextRange<E, T>(data, {}, 0, (data.characters ?? '').length, cleared)
}
