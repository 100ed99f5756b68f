export type ListCommand = 'insertOrderedList' | 'insertUnorderedList'

/** Returns the number of characters between the start of the line and the caret. */
function caretOffsetInParagraph(selection: Selection): number {
  const { anchorNode, anchorOffset } = selection
  selection.modify('extend', 'backward', 'paragraphboundary')
  const { length } = selection.getRangeAt(0).toString().replaceAll('\n', '')
  selection.collapse(anchorNode, anchorOffset)
  return length
}

/**
 * Turns the selected lines of a rich text field into a list, or the list back into plain lines. The browser's own
 * command can move the caret to the start of the line, so this moves it back.
 */
export function toggleListKeepingCaret(field: Element, command: ListCommand): void {
  const selection = getSelection()
  if (!selection?.isCollapsed || !field.contains(selection.anchorNode))
    return void document.execCommand(command)
  const before = caretOffsetInParagraph(selection)
  document.execCommand(command)
  let lost = before - caretOffsetInParagraph(selection)
  const caret = selection.getRangeAt(0)
  const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT)
  while (lost > 0 && texts.nextNode()) {
    const text = texts.currentNode as Text
    if (caret.comparePoint(text, text.length) <= 0) continue
    if (lost <= text.length) selection.collapse(text, lost)
    lost -= text.length
  }
}
