import type { Mentionable, MessageSegment } from '../../../../shared/comments/records.ts'
import { type Markup, markupOf } from './segments.ts'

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

/** As if it were typed: it can be undone. Lines stay lines. */
export function insertText(text: string): void {
  text.split(/\r\n?|\n/).forEach((line, at) => {
    if (at > 0) document.execCommand('insertLineBreak')
    if (line) document.execCommand('insertText', false, line)
  })
}

/** Puts somebody's name in place of what was typed before the caret, which is so long. It can be undone. */
export function mentionChip({ id, name }: Mentionable, typed: number): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  if (!selection || !(node instanceof Text)) return
  const caret = selection.anchorOffset
  selection.setBaseAndExtent(node, Math.max(0, caret - typed), node, caret)
  const chip = document.createElement('div')
  fillField(chip, [{ t: `@${name}`, user_id: id }])
  document.execCommand('insertHTML', false, `${chip.innerHTML}&nbsp;`)
}

/** What a name took the place of comes back selected, and would go with the next letter. */
export function passMention(): void {
  const selection = getSelection()
  if (selection && /^@[^\s@]*$/.test(String(selection))) selection.collapseToEnd()
}

/** In a list a new line is a new item. False elsewhere. */
export function insertItem(): boolean {
  const node = getSelection()?.anchorNode
  const element = node instanceof Element ? node : node?.parentElement
  if (!element?.closest('li')) return false
  return document.execCommand('insertParagraph')
}
