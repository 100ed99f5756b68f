import type { MessageSegment } from '../../../../shared/comments/records.ts'
import { MENTION_ATTRIBUTE } from './comment-field-lines.ts'
import type { LineMove } from './comment-field-rules.ts'
import { type Markup, MENTION_WRAPPER_ATTRIBUTE, segmentsToMarkup } from './segments.ts'

// Caret, selection and formatting in the comment field, for cases that browsers handle wrongly.

function createDomNode(markup: Markup): Node {
  if (typeof markup === 'string') return document.createTextNode(markup)
  const element = document.createElement(markup.tag)
  for (const [name, value] of Object.entries(markup.attributes ?? {})) element.setAttribute(name, value)
  element.append(...markup.children.map(createDomNode))
  return element
}

export function focusAtEnd(field: HTMLElement): void {
  field.focus({ preventScroll: true })
  getSelection()?.selectAllChildren(field)
  getSelection()?.collapseToEnd()
}

export const fillField = (field: Element, segments: readonly MessageSegment[]): void =>
  field.replaceChildren(...segmentsToMarkup(segments).map(createDomNode))

/** Returns the text before the caret in its text node. Null if text is selected or the caret is outside the field. */
export function textBeforeCaret(field: Element): string | null {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection?.isCollapsed || node?.nodeType !== Node.TEXT_NODE || !field.contains(node)) return null
  return (node.textContent ?? '').slice(0, selection.anchorOffset)
}

/**
 * Collapses the selection before the caret moves by a word. If no word follows, the browser would keep the selection,
 * and the next character would replace it.
 */
export function collapseSelection(): void {
  const selection = getSelection()
  selection?.collapse(selection.focusNode, selection.focusOffset)
}

/**
 * Extends the selection by a word, but only up to an adjacent mention, which browsers would include. Returns false if
 * there is no mention next to the word: the browser can then handle the key.
 */
export function extendByWordUpToMention(
  field: Element,
  direction: 'backward' | 'forward' | 'left' | 'right',
): boolean {
  const selection = getSelection()
  const names = mentionsInField(field)
  if (!selection?.anchorNode || !selection.focusNode || names.length === 0) return false
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  selection.collapse(focusNode, focusOffset)
  selection.modify('extend', direction, 'word')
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

/**
 * Returns the element that surrounds the mention at the focus of the selection, or null if the focus isn't next to a
 * mention.
 */
function mentionAtFocus({ focusNode, focusOffset }: Selection): Element | null {
  if (!(focusNode instanceof Element)) return null
  const around = focusNode.matches(`[${MENTION_WRAPPER_ATTRIBUTE}]`)
    ? focusNode
    : focusNode.childNodes[focusOffset]
  return around instanceof Element && around.matches(`[${MENTION_WRAPPER_ATTRIBUTE}]`) ? around : null
}

/**
 * Moves the caret from a position next to a mention. If the mention starts a line, browsers assume that the caret is in
 * the line above. Returns false if the browser can handle the key itself.
 */
export function moveCaretFromMention(move: LineMove, isExtending: boolean): boolean {
  const selection = getSelection()
  const name = selection && mentionAtFocus(selection)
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
  if (mentionAtFocus(selection) !== name) {
    endAt(focusNode!, focusOffset)
    return false
  }
  if (move === 'up') goFromBehind(['backward', 'line'], ['backward', 'lineboundary'])
  if (move === 'down') goFromBehind(['forward', 'line'], ['backward', 'lineboundary'])
  const isLastLine = move === 'down' && mentionAtFocus(selection) === name
  if (move === 'end' || isLastLine) goFromBehind(['forward', 'lineboundary'])
  if (isExtending) endAt(selection.focusNode!, selection.focusOffset)
  return true
}

const TEXT_FORMATS = ['bold', 'italic', 'strikeThrough']

/**
 * Changes the selection with `action`, and keeps the formatting that the user has chosen for the next characters. It
 * would be reset otherwise.
 */
export function preserveFormattingDuring(action: () => void): void {
  const chosen = TEXT_FORMATS.map((look) => document.queryCommandState(look))
  action()
  TEXT_FORMATS.forEach((look, at) => {
    if (document.queryCommandState(look) !== chosen[at]) document.execCommand(look)
  })
}

export const mentionsInField = (field: Element): Element[] => [
  ...field.querySelectorAll(`[${MENTION_ATTRIBUTE}]`),
]
