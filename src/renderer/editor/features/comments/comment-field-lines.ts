import {
  type InlineSegment,
  type InlineStyle,
  isMentionSegment,
  type MessageSegment,
  type TextSegment,
} from '../../../../shared/comments/records.ts'

// Splits the content of the comment field into the lines that users see. Browsers create different elements for the
// same lines, and this module hides the differences.

/** The part of a DOM node that this module reads. Tests pass plain objects instead of DOM nodes. */
export interface FieldNode {
  /** The tag name in upper case, or "#text" for text. */
  readonly nodeName: string
  readonly textContent: string | null
  readonly childNodes: ArrayLike<FieldNode>
  getAttribute?(name: string): string | null
}

export type ListKind = 'ol' | 'ul'

export interface Line {
  list: ListKind | null
  /** Whether the line belongs to the same list item as the line before it. */
  isWithin: boolean
  children: InlineSegment[]
}

/** A position in the text: the index of a line, and the number of characters before the position in that line. */
export interface TextPosition {
  line: number
  letter: number
}

/**
 * Maps a part of a line's text to the DOM node that contains it. `length` is 0 for positions between elements, where
 * the caret can also be.
 */
export interface NodePosition extends TextPosition {
  node: FieldNode
  offset: number
  length: number
}

export const MENTION_ATTRIBUTE = 'data-mention'

const STYLE_OF: Record<string, InlineStyle> = {
  B: 'b',
  STRONG: 'b',
  I: 'i',
  EM: 'i',
  S: 's',
  STRIKE: 's',
  DEL: 's',
}
const BLOCK_TAGS = new Set(['DIV', 'P', 'LI', 'OL', 'UL'])
const LIST_TAGS: Record<string, ListKind> = { OL: 'ol', UL: 'ul' }

type TextFormat = Omit<TextSegment, 't'>

export function readLines(field: FieldNode): { lines: Line[]; spots: NodePosition[] } {
  const lines: Line[] = []
  const spots: NodePosition[] = []
  /** The line that is being read. Null if the next content starts a new one. */
  let line: Line | null = null
  let list: ListKind | null = null
  let item: { isBegun: boolean } | null = null

  const here = (): Line => {
    if (line) return line
    line = { list: item && list, isWithin: !!item?.isBegun, children: [] }
    lines.push(line)
    if (item) item.isBegun = true
    return line
  }
  const note = (node: FieldNode, offset: number, length = 0) => {
    const place = line
      ? { line: lines.length - 1, letter: lengthOf(line.children) }
      : { line: lines.length, letter: 0 }
    spots.push({ node, offset, length, ...place })
  }
  const readText = (node: FieldNode, look: TextFormat) => {
    const pieces = (node.textContent ?? '').replaceAll('\u00a0', ' ').split('\n')
    let offset = 0
    pieces.forEach((piece, at) => {
      if (at > 0) line = null
      if (piece || at < pieces.length - 1) here()
      note(node, offset, piece.length)
      if (piece) appendOrMergeSegment(here().children, { t: piece, ...look })
      offset += piece.length + 1
    })
  }
  const readWithin = (node: FieldNode, look: TextFormat) => {
    Array.from(node.childNodes).forEach((child, at) => {
      note(node, at)
      read(child, look, node)
    })
    note(node, node.childNodes.length)
  }
  const readBlock = (node: FieldNode, look: TextFormat) => {
    const [outerList, outerItem] = [list, item]
    if (line?.children.length) line = null
    list = LIST_TAGS[node.nodeName] ?? list
    if (node.nodeName === 'LI') {
      item ??= { isBegun: false }
      here()
    }
    readWithin(node, look)
    line = null
    list = outerList
    item = outerItem
  }
  const read = (node: FieldNode, look: TextFormat, parent: FieldNode) => {
    const { nodeName } = node
    if (nodeName === '#text') {
      // skip white space between list items
      if (!(parent.nodeName in LIST_TAGS) || node.textContent?.trim()) readText(node, look)
      return
    }
    const person = node.getAttribute?.(MENTION_ATTRIBUTE)
    if (person != null) return void here().children.push({ t: node.textContent ?? '', user_id: person })
    if (nodeName === 'BR') {
      here()
      line = null
      return
    }
    if (BLOCK_TAGS.has(nodeName)) return readBlock(node, look)
    const { styles = [], link } = look
    const style = STYLE_OF[nodeName]
    const within = style && !styles.includes(style) ? [...styles, style] : styles
    const target = nodeName === 'A' ? node.getAttribute?.('href') : link
    readWithin(node, { ...(within.length > 0 && { styles: within }), ...(target && { link: target }) })
  }
  readWithin(field, {})
  return { lines, spots }
}

export const lengthOf = (segments: readonly InlineSegment[]): number =>
  segments.reduce((sum, { t }) => sum + t.length, 0)

function appendOrMergeSegment(segments: InlineSegment[], segment: TextSegment): void {
  const last = segments.at(-1)
  const joins =
    last &&
    !isMentionSegment(last) &&
    last.link === segment.link &&
    String(last.styles ?? '') === String(segment.styles ?? '')
  if (joins) segments[segments.length - 1] = { ...last, t: last.t + segment.t }
  else segments.push(segment)
}

/** Joins lines into one text. Each line break has the formatting of the text before it. */
function joinLines(lines: readonly Line[]): InlineSegment[] {
  const all: InlineSegment[] = []
  lines.forEach(({ children }, at) => {
    const last = all.at(-1)
    const styles = last && !isMentionSegment(last) ? last.styles : undefined
    if (at > 0) appendOrMergeSegment(all, { t: '\n', ...(styles && { styles }) })
    for (const each of children)
      if (isMentionSegment(each)) all.push(each)
      else appendOrMergeSegment(all, each)
  })
  return all
}

/** Divides lines into groups. A new group starts at each line for which `startsGroup` returns true. */
function groupLines(lines: readonly Line[], startsGroup: (line: Line, last: Line) => boolean): Line[][] {
  const groups: Line[][] = []
  for (const line of lines) {
    const group = groups.at(-1)
    if (group && !startsGroup(line, group.at(-1)!)) group.push(line)
    else groups.push([line])
  }
  return groups
}

/**
 * Converts lines to the segments of a message. `correctEnd` is called for each text and each list item, for example to
 * remove line breaks at its end.
 */
export const linesToSegments = (
  lines: readonly Line[],
  correctEnd: (text: InlineSegment[]) => InlineSegment[],
): MessageSegment[] =>
  groupLines(lines, (line, last) => line.list !== last.list).flatMap((group): MessageSegment[] => {
    const { list } = group[0]!
    if (!list) return correctEnd(joinLines(group))
    const items = groupLines(group, ({ isWithin }) => !isWithin)
    const children = items.map((item) => ({ children: correctEnd(joinLines(item)) }))
    return [{ styles: [list] as ['ol'] | ['ul'], children }]
  })

/**
 * Adds a line break to a text that is empty or already ends with a line break. Otherwise, browsers wouldn't show the
 * text's empty last line.
 */
export const keepLastLineOpen = (text: InlineSegment[]): InlineSegment[] =>
  text.length === 0 || text.at(-1)!.t.endsWith('\n') ? [...text, { t: '\n' }] : text

/**
 * Turns the lines from `firstLine` to `lastLine` into items of a list. If all of them already are such items, turns
 * them back into normal lines.
 */
export function toggleListItems(
  lines: readonly Line[],
  firstLine: number,
  lastLine: number,
  listKind: ListKind,
): Line[] {
  let [first, last] = [firstLine, lastLine]
  while (lines[first]?.isWithin) first--
  while (lines[last + 1]?.isWithin) last++
  const chosen = lines.slice(first, last + 1)
  const isEnded = chosen.every((line) => line.list === listKind)
  const changed = chosen.map((line) =>
    isEnded ? { ...line, list: null, isWithin: false } : { ...line, list: listKind },
  )
  return [...lines.slice(0, first), ...changed, ...lines.slice(last + 1)]
}

/** Splits the content of a line at a character. Mentions aren't split. */
export function splitLineAt(
  { children }: Line,
  characterOffset: number,
): [before: InlineSegment[], behind: InlineSegment[]] {
  const [before, behind]: [InlineSegment[], InlineSegment[]] = [[], []]
  let left = characterOffset
  for (const each of children) {
    const { length } = each.t
    if (left >= length) before.push(each)
    else if (left <= 0 || isMentionSegment(each)) behind.push(each)
    else {
      before.push({ ...each, t: each.t.slice(0, left) })
      behind.push({ ...each, t: each.t.slice(left) })
    }
    left -= length
  }
  return [before, behind]
}

/** Returns the content between two positions, line by line. */
export const contentBetween = (
  lines: readonly Line[],
  from: TextPosition,
  to: TextPosition,
): InlineSegment[][] =>
  lines.slice(from.line, to.line + 1).map((line, at) => {
    const till = at === to.line - from.line ? splitLineAt(line, to.letter)[0] : line.children
    return at > 0 ? till : splitLineAt({ ...line, children: till }, from.letter)[1]
  })

/** Adjusts a position after the text between `from` and `to` was deleted. */
export function positionAfterRemoval(
  position: TextPosition,
  from: TextPosition,
  to: TextPosition,
): TextPosition {
  if (isPositionBefore(position, to)) return isPositionBefore(position, from) ? position : from
  const { line, letter } = position
  if (line > to.line) return { line: line - to.line + from.line, letter }
  return { line: from.line, letter: from.letter + letter - to.letter }
}

export const isPositionBefore = (one: TextPosition, other: TextPosition): boolean =>
  (one.line - other.line || one.letter - other.letter) < 0

/**
 * Replaces the text between two positions by `newLines`. Returns all lines, and the caret position after the inserted
 * text. In a list, each new line becomes an item.
 */
export function replaceRangeWithLines(
  lines: readonly Line[],
  from: TextPosition,
  to: TextPosition,
  newLines: readonly (readonly InlineSegment[])[],
): { lines: Line[]; caret: TextPosition } {
  const first = lines[from.line]!
  const [before] = splitLineAt(first, from.letter)
  const [, behind] = splitLineAt(lines[to.line]!, to.letter)
  const last = newLines.length - 1
  const made = newLines.map(
    (text, at): Line => ({
      list: first.list,
      isWithin: at === 0 && first.isWithin,
      children: [...(at > 0 ? [] : before), ...text, ...(at < last ? [] : behind)],
    }),
  )
  return {
    lines: [...lines.slice(0, from.line), ...made, ...lines.slice(to.line + 1)],
    caret: { line: from.line + last, letter: (last > 0 ? 0 : from.letter) + lengthOf(newLines[last]!) },
  }
}

export const LINE_BREAK = /\r\n?|\n/

/**
 * Splits a text into lines, and gives it the style of the text before the given position, as if it had been typed
 * there.
 */
export function formatLikePrecedingText(
  lines: readonly Line[],
  { line, letter }: TextPosition,
  text: string,
): InlineSegment[][] {
  const [before] = splitLineAt(lines[line]!, letter)
  const last = before.findLast((each) => !isMentionSegment(each)) as TextSegment | undefined
  const look = last?.styles && { styles: last.styles }
  return text.split(LINE_BREAK).map((t) => (t ? [{ t, ...look }] : []))
}
