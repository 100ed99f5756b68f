import type { NodeChange, TextData } from '../../../src/shared/schema/index.ts'
import {
  countParagraphs,
  fitParagraphSettings,
  replaceTextRange,
  styleCharacters,
} from '../../../src/shared/text/edit-text.ts'
import type { Layer } from '../../layer.ts'
import { CHARACTER_STYLE_FIELDS } from '../style-range.ts'

/** Where copied text comes from: the text it is pasted into, another text of the file, or another file. */
export type CopyOrigin = 'text' | 'file' | 'elsewhere'

export const isListItem = ({ lineType = 'PLAIN' }: { lineType?: string }) => lineType !== 'PLAIN'
const beginsParagraph = (text: string, at: number) => at === 0 || text[at - 1] === '\n'
const endsParagraph = (text: string, at: number) => at === text.length || text[at] === '\n'

/**
 * Returns a part of a text with its styles. If the part consists of whole paragraphs, their list settings are included.
 */
export function copyTextRange(data: TextData, from: number, to: number): TextData {
  const { characters: all = '', characterStyleIDs: ids = [], styleOverrideTable: table = [] } = data
  const characters = all.slice(from, to)
  const used = new Set(ids.slice(from, to))
  const words: TextData = {
    characters,
    characterStyleIDs: ids.slice(from, to),
    styleOverrideTable: table.filter(({ styleID }) => styleID && used.has(styleID)),
  }
  const isWhole = beginsParagraph(all, from) && (characters.endsWith('\n') || endsParagraph(all, to))
  const first = countParagraphs(all.slice(0, from)) - 1
  const lines = data.lines?.slice(first, first + countParagraphs(characters))
  return isWhole && lines?.some(isListItem) ? { ...words, lines } : words
}

/**
 * If inserted text creates an empty line, gives this line the style of the line above. An empty line has the style of
 * its line feed, so the line feed's style is replaced.
 */
export function styleNewEmptyLine(data: TextData, insertionEnd: number): TextData {
  const { characters = '', characterStyleIDs: ids } = data
  if (!ids?.length || characters[insertionEnd - 1] !== '\n' || characters[insertionEnd] !== '\n') return data
  return { ...data, characterStyleIDs: ids.with(insertionEnd, ids[insertionEnd - 1]) }
}

/**
 * Replaces a range of a text with copied text. Characters without a style of their own take the style of the
 * neighbouring text.
 */
export function pasteStyledText(
  layer: Layer,
  data: TextData,
  from: number,
  to: number,
  copiedText: TextData,
  origin: CopyOrigin,
): TextData {
  const { characters = '', characterStyleIDs: ids = [], styleOverrideTable: table = [] } = copiedText
  const base = Object.fromEntries(CHARACTER_STYLE_FIELDS.map((field) => [field, layer.get(field)]))
  // If unstyled characters are pasted into the text they come from, they stay unstyled and don't take the style of
  // their new neighbours
  const plain =
    origin === 'text' ? Object.fromEntries(CHARACTER_STYLE_FIELDS.map((field) => [field, undefined])) : {}
  const looks = new Map<number | undefined, Partial<NodeChange>>(
    table.map((run) => [run.styleID, { ...plain, ...copyableStyleOf(run, origin) }]),
  )
  const styled = styleCharacters<NodeChange, TextData>(
    replaceTextRange(data, from, to, characters),
    base,
    from,
    from + characters.length,
    (at) => (ids[at - from] && looks.get(ids[at - from])) || plain,
  )
  return withListSettings(styled, from, copiedText)
}

/**
 * Returns the style fields that can be copied. Text from another file loses its references to styles, variables and
 * images, which don't exist here.
 */
function copyableStyleOf(run: NodeChange, origin: CopyOrigin): Partial<NodeChange> {
  const look = Object.fromEntries(
    CHARACTER_STYLE_FIELDS.map((field) => [field, run[field]]).filter(([, value]) => value),
  )
  if (origin !== 'elsewhere') return look
  const { styleIdForFill: _fill, styleIdForText: _text, fillPaints, hyperlink, ...own } = look as NodeChange
  const isPlain = fillPaints?.every(({ type, colorVar }) => type === 'SOLID' && !colorVar)
  return {
    ...own,
    ...(isPlain && { fillPaints }),
    ...(hyperlink?.url && { hyperlink: { url: hyperlink.url } }),
  }
}

function withListSettings(data: TextData, from: number, { characters = '', lines }: TextData): TextData {
  const all = data.characters ?? ''
  if (!lines || !beginsParagraph(all, from)) return data
  const first = countParagraphs(all.slice(0, from)) - 1
  // If the last pasted paragraph is joined with existing text, that text's list settings are kept
  const count =
    countParagraphs(characters) -
    (endsParagraph(all, from + characters.length) && !characters.endsWith('\n') ? 0 : 1)
  const kept = data.lines?.length ? data.lines : [{ lineType: 'PLAIN' as const, indentationLevel: 0 }]
  const next = fitParagraphSettings(kept, countParagraphs(all))
  next.splice(first, count, ...fitParagraphSettings(lines, count))
  return { ...data, lines: next }
}
