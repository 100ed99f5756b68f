import {
  type InlineSegment,
  isMentionSegment,
  type Mentionable,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import type { ListCommand } from '../../../design/index.ts'
import { fillField, mentionsInField, preserveFormattingDuring } from './comment-field-caret.ts'
import {
  contentBetween,
  formatLikePrecedingText,
  isPositionBefore,
  keepLastLineOpen,
  LINE_BREAK,
  type Line,
  lengthOf,
  linesToSegments,
  MENTION_ATTRIBUTE,
  type NodePosition,
  positionAfterRemoval,
  readLines,
  replaceRangeWithLines,
  splitLineAt,
  type TextPosition,
  toggleListItems,
} from './comment-field-lines.ts'

// Changes to the comment field other than typing, such as lists, mentions, and pasted or dropped text. All of them can
// be undone.

const textOfLines = (lines: readonly InlineSegment[][]) =>
  lines.map((line) => line.map(({ t }) => t).join('')).join('\n')

type TextSelection = [anchor: TextPosition, focus: TextPosition]

/**
 * The selection before and after each change of the field. The keys are the field's HTML at that time. Undo and redo
 * restore this selection, because browsers would select everything that the change has replaced.
 */
const selectionHistory = new WeakMap<
  Element,
  Record<'historyUndo' | 'historyRedo', Map<string, TextSelection>>
>()

function positionFromDom(
  nodePositions: readonly NodePosition[],
  node: Node | null,
  offset: number,
): TextPosition {
  const name = (node instanceof Element ? node : node?.parentElement)?.closest(`[${MENTION_ATTRIBUTE}]`)
  if (name) return positionFromDom(nodePositions, name.parentNode, offset > 0 ? 1 : 0)
  const spot = nodePositions.find(
    (each) => each.node === node && offset >= each.offset && offset <= each.offset + each.length,
  )
  return spot ? { line: spot.line, letter: spot.letter + offset - spot.offset } : { line: 0, letter: 0 }
}

/**
 * Returns the DOM position of a place in the text. Prefers text nodes, so that the next characters get the formatting
 * of those before them.
 */
function positionToDom(
  nodePositions: readonly NodePosition[],
  { line, letter }: TextPosition,
): [node: Node, offset: number] {
  const there = nodePositions.filter(
    (each) => each.line === line && letter >= each.letter && letter <= each.letter + each.length,
  )
  const spot = there.find(({ node }) => node.nodeName === '#text') ?? there.at(-1)
  if (spot) return [spot.node as Node, spot.offset + letter - spot.letter]
  const end = nodePositions.at(-1)!
  return [end.node as Node, end.offset]
}

/**
 * Returns the field's lines, the selection in them, and a function that converts a DOM position to a place in the
 * lines.
 */
function readLinesAndSelection(field: Element) {
  const { lines, spots } = readLines(field)
  if (lines.length === 0) lines.push({ list: null, isWithin: false, children: [] })
  // A position after the last line break belongs to the last line.
  const last = { line: lines.length - 1, letter: lengthOf(lines.at(-1)!.children) }
  const placeAt = (node: Node | null, offset: number): TextPosition => {
    const place = positionFromDom(spots, node, offset)
    return place.line > last.line ? last : place
  }
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!
  const selected: TextSelection = [placeAt(anchorNode, anchorOffset), placeAt(focusNode, focusOffset)]
  return { lines, selected, placeAt }
}

function selectInField(field: Element, [anchor, focus]: TextSelection): void {
  const { spots } = readLines(field)
  getSelection()!.setBaseAndExtent(...positionToDom(spots, anchor), ...positionToDom(spots, focus))
  scrollToCaret(field)
}

/** Makes a change as one undo step, and remembers the selection before and after it. */
function runWithSelectionHistory(field: Element, change: () => void): void {
  const steps = selectionHistory.get(field) ?? { historyUndo: new Map(), historyRedo: new Map() }
  selectionHistory.set(field, steps)
  steps.historyUndo.set(field.innerHTML, readLinesAndSelection(field).selected)
  change()
  steps.historyRedo.set(field.innerHTML, readLinesAndSelection(field).selected)
}

/**
 * Removes the selection that was stored for undo. To be called before text is typed, because the browser itself
 * restores the right selection when typing is undone.
 */
export function forgetSelectionBeforeTyping(field: Element): void {
  selectionHistory.get(field)?.historyUndo.delete(field.innerHTML)
}

/** Restores the selection after the browser has undone or redone a change. */
export function restoreSelectionAfterUndo(field: Element, inputType: string): void {
  if (inputType !== 'historyUndo' && inputType !== 'historyRedo') return
  const selected = selectionHistory.get(field)?.[inputType].get(field.innerHTML)
  if (selected) selectInField(field, selected)
}

function segmentsToHtml(segments: readonly MessageSegment[]): string {
  const around = document.createElement('div')
  fillField(around, segments)
  return around.innerHTML
}

const orderSelection = ([anchor, focus]: TextSelection): [from: TextPosition, to: TextPosition] =>
  isPositionBefore(focus, anchor) ? [focus, anchor] : [anchor, focus]

/**
 * Replaces the field's whole content. Changing only a part isn't reliable, because how browsers edit lists and mentions
 * depends on the elements that are already there.
 */
function replaceFieldContent(field: HTMLElement, lines: readonly Line[], selected: TextSelection): void {
  const top = field.scrollTop
  runWithSelectionHistory(field, () =>
    preserveFormattingDuring(() => {
      field.dataset.rewritten = ''
      getSelection()!.selectAllChildren(field)
      document.execCommand('insertHTML', false, segmentsToHtml(linesToSegments(lines, keepLastLineOpen)))
      delete field.dataset.rewritten
      field.scrollTop = top
      selectInField(field, selected)
    }),
  )
}

function scrollToCaret(field: Element): void {
  const { focusNode, focusOffset } = getSelection()!
  const range = document.createRange()
  range.setStart(focusNode!, focusOffset)
  // At a mention or in an empty line, the caret has no height. Measure the element next to it instead.
  const beside = focusNode!.childNodes[focusOffset] ?? focusNode!.childNodes[focusOffset - 1]
  const line = (beside instanceof Element ? beside : range).getBoundingClientRect()
  if (line.height === 0) return
  const seen = field.getBoundingClientRect()
  field.scrollTop += Math.max(0, line.bottom - seen.bottom) + Math.min(0, line.top - seen.top)
}

/** Turns the selected lines into a list, or back into normal lines. */
export function toggleList(field: HTMLElement, command: ListCommand): void {
  const { lines, selected } = readLinesAndSelection(field)
  const [from, to] = orderSelection(selected)
  // If the selection ends at the start of a line, that line isn't included.
  const last = to.line > from.line && to.letter === 0 ? to.line - 1 : to.line
  const list = command === 'insertOrderedList' ? 'ol' : 'ul'
  replaceFieldContent(field, toggleListItems(lines, from.line, last, list), selected)
}

/** Starts a new line. In a list, this adds an item or, if the current item is empty, ends the list. */
export function insertNewLineOrEndList(field: HTMLElement): void {
  const { lines, selected } = readLinesAndSelection(field)
  const [{ line }, to] = orderSelection(selected)
  const isEmptyItem = lines[line]!.list && lines[line]!.children.length === 0
  if (isEmptyItem && to.line === line)
    return replaceFieldContent(field, toggleListItems(lines, line, line, lines[line]!.list!), selected)
  insertText(field, '\n')
}

/** Inserts text at the caret as if it had been typed. Line breaks are preserved. */
export function insertText(field: HTMLElement, text: string): void {
  if (!text || replaceSelectionIfBrowserCannot(field, text)) return
  runWithSelectionHistory(field, () =>
    document.execCommand(LINE_BREAK.test(text) ? 'insertLineBreak' : 'insertText', false, text),
  )
}

/**
 * Replaces the selection with a text, in the cases that browsers handle wrongly: they don't join list items, and add
 * two line breaks instead of one before a mention. Returns false in all other cases.
 */
export function replaceSelectionIfBrowserCannot(field: HTMLElement, text: string): boolean {
  const { lines, selected } = readLinesAndSelection(field)
  const [from, to] = orderSelection(selected)
  const hasItem = lines.slice(from.line, to.line + 1).some(({ list }) => list)
  const next = splitLineAt(lines[to.line]!, to.letter)[1][0]
  const isLeft = LINE_BREAK.test(text)
    ? // The browser would insert a long text line by line, which takes seconds.
      text.length > 1 || hasItem || (next && isMentionSegment(next))
    : hasItem && from.line < to.line
  if (!isLeft) return false
  const made = replaceRangeWithLines(lines, from, to, formatLikePrecedingText(lines, from, text))
  replaceFieldContent(field, made.lines, [made.caret, made.caret])
  return true
}

/**
 * Deletes the selection before an input method starts. Input methods can't replace mentions, and mix up characters if
 * list items are selected.
 */
export function deleteSelectionBeforeComposition(field: HTMLElement): void {
  const selection = getSelection()!
  if (selection.isCollapsed || replaceSelectionIfBrowserCannot(field, '')) return
  if (mentionsInField(field).some((name) => selection.containsNode(name, true)))
    document.execCommand('delete')
}

/**
 * Inserts and selects a text that was dropped on the field. It either comes from elsewhere (`text`), or it is the
 * field's own selection, which is moved or copied.
 */
export function dropText(
  field: HTMLElement,
  pointer: { clientX: number; clientY: number },
  source: { text: string } | { isCopied: boolean },
): void {
  const point = document.caretRangeFromPoint(pointer.clientX, pointer.clientY)
  if (!point || !field.contains(point.startContainer)) return
  const { lines, selected, placeAt } = readLinesAndSelection(field)
  const place = placeAt(point.startContainer, point.startOffset)
  const [from, to] = orderSelection(selected)
  const drop = (now: readonly Line[], start: TextPosition, texts: InlineSegment[][]) => {
    const made = replaceRangeWithLines(now, start, start, texts)
    field.focus({ preventScroll: true })
    replaceFieldContent(field, made.lines, [start, made.caret])
  }
  if ('text' in source) return drop(lines, place, formatLikePrecedingText(lines, place, source.text))
  const texts = contentBetween(lines, from, to)
  if (source.isCopied) return drop(lines, place, texts)
  // Do nothing if the text was dropped where it came from, or right after the space that follows it.
  if (!isPositionBefore(place, from) && !isPositionBefore(to, place)) return
  if (isPositionBefore(to, place) && /^[ \t]$/.test(textOfLines(contentBetween(lines, to, place)))) return
  drop(replaceRangeWithLines(lines, from, to, [[]]).lines, positionAfterRemoval(place, from, to), texts)
}

/** Inserts text like `insertText`, but as a separate undo step. */
export function pasteText(field: HTMLElement, text: string): void {
  endUndoStep()
  insertText(field, text)
  endUndoStep()
}

/**
 * Ends the current undo step by setting the selection again. Otherwise browsers combine everything that is typed into
 * one step.
 */
function endUndoStep(): void {
  const selection = getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {}
  if (!selection || !anchorNode || !focusNode) return
  preserveFormattingDuring(() =>
    selection.setBaseAndExtent(anchorNode, anchorOffset!, focusNode, focusOffset!),
  )
}

/** Replaces the last `queryLength` characters before the caret with a mention. */
export function insertMention(field: Element, { id, name }: Mentionable, queryLength: number): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection || !(node instanceof Text)) return
  const caret = selection.anchorOffset
  runWithSelectionHistory(field, () => {
    selection.setBaseAndExtent(node, Math.max(0, caret - queryLength), node, caret)
    const markup = segmentsToHtml([{ t: `@${name}`, user_id: id }])
    document.execCommand('insertHTML', false, `${markup}&nbsp;`)
  })
}
