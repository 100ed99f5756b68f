import type { Mentionable, MessageSegment } from '../../../../shared/comments/records.ts'
import { type ListCommand, toggleList } from '../../../design/index.ts'
import type { LineMove } from './composing.ts'
import { AROUND, type Markup, MENTION, markupOf } from './segments.ts'

// The composer's field: the page's own editing, and what it can't do by itself.

function nodeOf(markup: Markup): Node {
  if (typeof markup === 'string') return document.createTextNode(markup)
  const element = document.createElement(markup.tag)
  for (const [name, value] of Object.entries(markup.attributes ?? {})) element.setAttribute(name, value)
  element.append(...markup.children.map(nodeOf))
  return element
}

export const fillField = (field: Element, segments: readonly MessageSegment[]): void =>
  field.replaceChildren(...markupOf(segments).map(nodeOf))

/** The text before the caret in its own piece of text; null for a selection, and outside the field. */
export function caretText(field: Element): string | null {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection?.isCollapsed || node?.nodeType !== Node.TEXT_NODE || !field.contains(node)) return null
  return (node.textContent ?? '').slice(0, selection.anchorOffset)
}

/**
 * Before the caret goes on by words: where none follows, the browser leaves selected what was, and the next letter
 * would replace it.
 */
export function leaveSelected(): void {
  const selection = getSelection()
  selection?.collapse(selection.focusNode, selection.focusOffset)
}

/**
 * A word that stands right at a name ends there, where the browser would take the name along: selects it, and what was
 * selected before. False where the browser does well by itself.
 */
export function selectToName(field: Element, way: 'backward' | 'forward' | 'left' | 'right'): boolean {
  const selection = getSelection()
  const names = namesIn(field)
  if (!selection?.anchorNode || !selection.focusNode || names.length === 0) return false
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  selection.collapse(focusNode, focusOffset)
  selection.modify('extend', way, 'word')
  const word = selection.getRangeAt(0).cloneRange()
  const isBackward = word.startContainer === selection.focusNode && word.startOffset === selection.focusOffset
  const passed = names.filter((name) => word.intersectsNode(name))
  const name = isBackward ? passed.at(-1) : passed[0]
  if (name && isBackward) word.setStartAfter(name)
  else if (name) word.setEndBefore(name)
  const isCut = !!name && String(word).trim() !== ''
  const [node, offset] = !isCut
    ? [focusNode, focusOffset]
    : isBackward
      ? [word.startContainer, word.startOffset]
      : [word.endContainer, word.endOffset]
  selection.setBaseAndExtent(anchorNode, anchorOffset, node, offset)
  return isCut
}

/** What holds the name at whose edge the selection ends. */
function nameAtFocus({ focusNode, focusOffset }: Selection): Element | null {
  if (!(focusNode instanceof Element)) return null
  const around = focusNode.matches(`[${AROUND}]`) ? focusNode : focusNode.childNodes[focusOffset]
  return around instanceof Element && around.matches(`[${AROUND}]`) ? around : null
}

/**
 * Right at a name that begins a line the browser takes the caret for one of the line above, and would go on from there.
 * False where it does the rest by itself.
 */
export function moveFromName(move: LineMove, isExtending: boolean): boolean {
  const selection = getSelection()
  const name = selection && nameAtFocus(selection)
  if (!name) return false
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  const endAt = (node: Node, offset: number) =>
    selection.setBaseAndExtent(anchorNode!, anchorOffset, node, offset)
  const behind = document.createRange()
  behind.setStartAfter(name)
  if (focusNode === name && focusOffset > 0) {
    endAt(behind.startContainer, behind.startOffset)
    return false
  }
  const goFromBehind = (...steps: [way: 'backward' | 'forward', by: 'line' | 'lineboundary'][]) => {
    selection.collapse(behind.startContainer, behind.startOffset)
    for (const [way, by] of steps) selection.modify('move', way, by)
  }
  goFromBehind(['backward', 'lineboundary'])
  if (nameAtFocus(selection) !== name) {
    endAt(focusNode!, focusOffset)
    return false
  }
  if (move === 'up') goFromBehind(['backward', 'line'], ['backward', 'lineboundary'])
  if (move === 'down') goFromBehind(['forward', 'line'], ['backward', 'lineboundary'])
  const isLastLine = move === 'down' && nameAtFocus(selection) === name
  if (move === 'end' || isLastLine) goFromBehind(['forward', 'lineboundary'])
  if (isExtending) endAt(selection.focusNode!, selection.focusOffset)
  return true
}

/** As if it were typed: it can be undone. Lines stay lines. */
export function insertText(field: Element, text: string): void {
  text.split(/\r\n?|\n/).forEach((line, at) => {
    if (at > 0) breakLine(field)
    if (line) document.execCommand('insertText', false, line)
  })
}

/** Before a name the browser takes the line for ended, and would begin two: there the name comes anew behind the break. */
export function breakLine(field: Element): void {
  const selection = getSelection()
  const toName = selection?.rangeCount ? rangeToName(field, selection.getRangeAt(0)) : null
  if (!selection || !toName) return void document.execCommand('insertLineBreak')
  const { at, name, range } = toName
  selection.removeAllRanges()
  selection.addRange(range)
  document.execCommand(
    'insertHTML',
    false,
    `<br>${nameMarkup(name.getAttribute(MENTION)!, name.textContent)}`,
  )
  selection.collapse(namesIn(field)[at]!.parentElement, 0)
}

/** What is selected, and the name that follows it at once; null where something else does. */
function rangeToName(field: Element, chosen: Range) {
  const range = chosen.cloneRange()
  range.collapse()
  const names = namesIn(field)
  const name = names.find((each) => range.comparePoint(each, 0) > 0)
  if (!name) return null
  range.setEndBefore(name)
  if (String(range) || range.cloneContents().querySelector('br, li, div')) return null
  range.setStart(chosen.startContainer, chosen.startOffset)
  range.setEndAfter(name)
  return { at: names.filter((each) => chosen.comparePoint(each, 0) < 0).length, name, range }
}

function nameMarkup(id: string, t: string): string {
  const around = document.createElement('div')
  fillField(around, [{ t, user_id: id }])
  return around.innerHTML
}

/** As `insertText`, but undone by itself: the words around it stay. */
export function pasteText(field: Element, text: string): void {
  endTyping()
  insertText(field, text)
  endTyping()
}

const LOOKS = ['bold', 'italic', 'strikeThrough']

/** The page undoes together what is typed together. */
function endTyping(): void {
  const selection = getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {}
  if (!selection || !anchorNode || !focusNode) return
  const chosen = LOOKS.map((look) => document.queryCommandState(look))
  selection.setBaseAndExtent(anchorNode, anchorOffset!, focusNode, focusOffset!)
  // with it goes what was chosen for the next letters
  LOOKS.forEach((look, at) => {
    if (document.queryCommandState(look) !== chosen[at]) document.execCommand(look)
  })
}

/** Puts somebody's name in place of what was typed before the caret, which is so long. It can be undone. */
export function mentionChip({ id, name }: Mentionable, typed: number): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection || !(node instanceof Text)) return
  const caret = selection.anchorOffset
  selection.setBaseAndExtent(node, Math.max(0, caret - typed), node, caret)
  document.execCommand('insertHTML', false, `${nameMarkup(id, `@${name}`)}&nbsp;`)
}

export const namesIn = (field: Element): Element[] => [...field.querySelectorAll(`[${MENTION}]`)]

/** What a name took the place of comes back selected, and would go with the next letter. */
export function passMention(): void {
  const selection = getSelection()
  if (selection && /^@[^\s@]*$/.test(String(selection))) selection.collapseToEnd()
}

/** Names go with their lines, where the browser would end a line at each that nobody can type in. */
export function listLines(field: HTMLElement, command: ListCommand): void {
  field.dataset.lists = ''
  toggleList(field, command)
  delete field.dataset.lists
  const selection = getSelection()
  const name = selection?.anchorNode?.parentElement?.closest(`[${MENTION}]`)
  if (!selection?.isCollapsed || !name) return
  const behind = document.createRange()
  behind.setStartAfter(name)
  selection.removeAllRanges()
  selection.addRange(behind)
}

/** In a list a new line is a new item. False elsewhere. */
export const insertItem = (): boolean =>
  ['insertOrderedList', 'insertUnorderedList'].some((list) => document.queryCommandState(list)) &&
  document.execCommand('insertParagraph')
