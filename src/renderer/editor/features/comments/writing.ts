import {
  type InlineSegment,
  isMentionSegment,
  type Mentionable,
  type MessageSegment,
} from '../../../../shared/comments/records.ts'
import type { ListCommand } from '../../../design/index.ts'
import { fillField, keepLooks, namesIn } from './field.ts'
import {
  between,
  isBefore,
  LINE_BREAK,
  type Line,
  lengthOf,
  MENTION,
  openText,
  type Place,
  parted,
  placeWithout,
  readLines,
  type Spot,
  segmentsOfLines,
  toggleItems,
  typedAt,
  writeLines,
} from './lines.ts'

// What is written into the composer's field other than by its keys. All of it can be undone.

const textOf = (lines: readonly InlineSegment[][]) =>
  lines.map((line) => line.map(({ t }) => t).join('')).join('\n')

type Selected = [anchor: Place, focus: Place]

/**
 * What was selected when the field held this: before a step that is undone, and behind one that is done again. The
 * browser selects all that the step took away.
 */
const selectedIn = new WeakMap<Element, Record<'historyUndo' | 'historyRedo', Map<string, Selected>>>()

function placeOf(spots: readonly Spot[], node: Node | null, offset: number): Place {
  const name = (node instanceof Element ? node : node?.parentElement)?.closest(`[${MENTION}]`)
  if (name) return placeOf(spots, name.parentNode, offset > 0 ? 1 : 0)
  const spot = spots.find(
    (each) => each.node === node && offset >= each.offset && offset <= each.offset + each.length,
  )
  return spot ? { line: spot.line, letter: spot.letter + offset - spot.offset } : { line: 0, letter: 0 }
}

/** Where the next letter joins those before it. */
function pointOf(spots: readonly Spot[], { line, letter }: Place): [node: Node, offset: number] {
  const there = spots.filter(
    (each) => each.line === line && letter >= each.letter && letter <= each.letter + each.length,
  )
  const spot = there.find(({ node }) => node.nodeName === '#text') ?? there.at(-1)
  if (spot) return [spot.node as Node, spot.offset + letter - spot.letter]
  const end = spots.at(-1)!
  return [end.node as Node, end.offset]
}

/** The field's lines, and where the selection begins and ends in them. */
function read(field: Element) {
  const { lines, spots } = readLines(field)
  if (lines.length === 0) lines.push({ list: null, isWithin: false, children: [] })
  // behind the last line break there is no line
  const last = { line: lines.length - 1, letter: lengthOf(lines.at(-1)!.children) }
  const placeAt = (node: Node | null, offset: number): Place => {
    const place = placeOf(spots, node, offset)
    return place.line > last.line ? last : place
  }
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!
  const selected: Selected = [placeAt(anchorNode, anchorOffset), placeAt(focusNode, focusOffset)]
  return { lines, selected, placeAt }
}

function select(field: Element, [anchor, focus]: Selected): void {
  const { spots } = readLines(field)
  getSelection()!.setBaseAndExtent(...pointOf(spots, anchor), ...pointOf(spots, focus))
  showCaret(field)
}

/** One step to undo, with what is selected before and behind it. */
function step(field: Element, change: () => void): void {
  const steps = selectedIn.get(field) ?? { historyUndo: new Map(), historyRedo: new Map() }
  selectedIn.set(field, steps)
  steps.historyUndo.set(field.innerHTML, read(field).selected)
  change()
  steps.historyRedo.set(field.innerHTML, read(field).selected)
}

/** Before letters are typed: undoing them the browser selects what was. */
export function forgetSelected(field: Element): void {
  selectedIn.get(field)?.historyUndo.delete(field.innerHTML)
}

/** After the browser undid something, or did it again. */
export function selectAsThen(field: Element, inputType: string): void {
  if (inputType !== 'historyUndo' && inputType !== 'historyRedo') return
  const selected = selectedIn.get(field)?.[inputType].get(field.innerHTML)
  if (selected) select(field, selected)
}

function markupFor(segments: readonly MessageSegment[]): string {
  const around = document.createElement('div')
  fillField(around, segments)
  return around.innerHTML
}

const ordered = ([anchor, focus]: Selected): [from: Place, to: Place] =>
  isBefore(focus, anchor) ? [focus, anchor] : [anchor, focus]

/** The whole field comes anew: what the browser makes of lists and names depends on how they came to be. */
function rewrite(field: HTMLElement, lines: readonly Line[], selected: Selected): void {
  const top = field.scrollTop
  step(field, () =>
    keepLooks(() => {
      field.dataset.rewritten = ''
      getSelection()!.selectAllChildren(field)
      document.execCommand('insertHTML', false, markupFor(segmentsOfLines(lines, openText)))
      delete field.dataset.rewritten
      field.scrollTop = top
      select(field, selected)
    }),
  )
}

function showCaret(field: Element): void {
  const { focusNode, focusOffset } = getSelection()!
  const range = document.createRange()
  range.setStart(focusNode!, focusOffset)
  // names, and the line breaks of lines without letters
  const beside = focusNode!.childNodes[focusOffset] ?? focusNode!.childNodes[focusOffset - 1]
  const line = (beside instanceof Element ? beside : range).getBoundingClientRect()
  if (line.height === 0) return
  const seen = field.getBoundingClientRect()
  field.scrollTop += Math.max(0, line.bottom - seen.bottom) + Math.min(0, line.top - seen.top)
}

/** Makes a list of the selected lines, or ends it. */
export function listLines(field: HTMLElement, command: ListCommand): void {
  const { lines, selected } = read(field)
  const [from, to] = ordered(selected)
  // a line that is selected up to its start isn't meant
  const last = to.line > from.line && to.letter === 0 ? to.line - 1 : to.line
  const list = command === 'insertOrderedList' ? 'ol' : 'ul'
  rewrite(field, toggleItems(lines, from.line, last, list), selected)
}

/** In a list a new line is a new item, and an empty one ends it. */
export function breakLine(field: HTMLElement): void {
  const { lines, selected } = read(field)
  const [{ line }, to] = ordered(selected)
  const isEmptyItem = lines[line]!.list && lines[line]!.children.length === 0
  if (isEmptyItem && to.line === line)
    return rewrite(field, toggleItems(lines, line, line, lines[line]!.list!), selected)
  insertText(field, '\n')
}

/** As if it were typed. Lines stay lines. */
export function insertText(field: HTMLElement, text: string): void {
  if (!text || replaceItems(field, text)) return
  step(field, () =>
    document.execCommand(LINE_BREAK.test(text) ? 'insertLineBreak' : 'insertText', false, text),
  )
}

/**
 * Puts a text in place of what is selected where the browser would do other than in a plain field: it leaves items
 * apart, and before a name it takes the line for ended and begins two. False elsewhere.
 */
export function replaceItems(field: HTMLElement, text: string): boolean {
  const { lines, selected } = read(field)
  const [from, to] = ordered(selected)
  const hasItem = lines.slice(from.line, to.line + 1).some(({ list }) => list)
  const next = parted(lines[to.line]!, to.letter)[1][0]
  const isLeft = LINE_BREAK.test(text)
    ? // line by line a long text would take seconds
      text.length > 1 || hasItem || (next && isMentionSegment(next))
    : hasItem && from.line < to.line
  if (!isLeft) return false
  const made = writeLines(lines, from, to, typedAt(lines, from, text))
  rewrite(field, made.lines, [made.caret, made.caret])
  return true
}

/** Input methods can't write over names, and beside what the browser leaves of items their letters get mixed up. */
export function makeRoom(field: HTMLElement): void {
  const selection = getSelection()!
  if (selection.isCollapsed || replaceItems(field, '')) return
  if (namesIn(field).some((name) => selection.containsNode(name, true))) document.execCommand('delete')
}

/**
 * What is let go over the field comes to stand there, and is selected: `text` from elsewhere, or what is selected here,
 * which goes away where it was unless it is copied.
 */
export function dropText(
  field: HTMLElement,
  at: { clientX: number; clientY: number },
  given: { text: string } | { isCopied: boolean },
): void {
  const point = document.caretRangeFromPoint(at.clientX, at.clientY)
  if (!point || !field.contains(point.startContainer)) return
  const { lines, selected, placeAt } = read(field)
  const place = placeAt(point.startContainer, point.startOffset)
  const [from, to] = ordered(selected)
  const drop = (now: readonly Line[], start: Place, texts: InlineSegment[][]) => {
    const made = writeLines(now, start, start, texts)
    field.focus({ preventScroll: true })
    rewrite(field, made.lines, [start, made.caret])
  }
  if ('text' in given) return drop(lines, place, typedAt(lines, place, given.text))
  const texts = between(lines, from, to)
  if (given.isCopied) return drop(lines, place, texts)
  // where it was taken from, be it behind the space that follows
  if (!isBefore(place, from) && !isBefore(to, place)) return
  if (isBefore(to, place) && /^[ \t]$/.test(textOf(between(lines, to, place)))) return
  drop(writeLines(lines, from, to, [[]]).lines, placeWithout(place, from, to), texts)
}

/** As `insertText`, but undone by itself: the words around it stay. */
export function pasteText(field: HTMLElement, text: string): void {
  endTyping()
  insertText(field, text)
  endTyping()
}

/** The page undoes together what is typed together. */
function endTyping(): void {
  const selection = getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {}
  if (!selection || !anchorNode || !focusNode) return
  keepLooks(() => selection.setBaseAndExtent(anchorNode, anchorOffset!, focusNode, focusOffset!))
}

/** Puts somebody's name in place of what was typed before the caret, which is so long. */
export function mentionChip(field: Element, { id, name }: Mentionable, typed: number): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection || !(node instanceof Text)) return
  const caret = selection.anchorOffset
  step(field, () => {
    selection.setBaseAndExtent(node, Math.max(0, caret - typed), node, caret)
    const markup = markupFor([{ t: `@${name}`, user_id: id }])
    document.execCommand('insertHTML', false, `${markup}&nbsp;`)
  })
}
