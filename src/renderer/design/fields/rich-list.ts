export type ListCommand = 'insertOrderedList' | 'insertUnorderedList'

/** Letters between the caret and its line's start. */
function lettersBefore(selection: Selection): number {
  const { anchorNode, anchorOffset } = selection
  selection.modify('extend', 'backward', 'paragraphboundary')
  const { length } = selection.getRangeAt(0).toString().replaceAll('\n', '')
  selection.collapse(anchorNode, anchorOffset)
  return length
}

/**
 * Makes a list of the selected lines in a field of formatted text, or ends it. The browser alone would leave the caret
 * before a line that becomes an item, and what is typed next would stand there.
 */
export function toggleList(field: Element, command: ListCommand): void {
  const selection = getSelection()
  if (!selection?.isCollapsed || !field.contains(selection.anchorNode))
    return void document.execCommand(command)
  const before = lettersBefore(selection)
  document.execCommand(command)
  let lost = before - lettersBefore(selection)
  const caret = selection.getRangeAt(0)
  const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT)
  while (lost > 0 && texts.nextNode()) {
    const text = texts.currentNode as Text
    if (caret.comparePoint(text, text.length) <= 0) continue
    if (lost <= text.length) selection.collapse(text, lost)
    lost -= text.length
  }
}
