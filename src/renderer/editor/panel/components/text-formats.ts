/** A kind of text formatting in a component's description, such as bold or a list. */
export type TextFormat = 'bold' | 'italic' | 'strike' | 'h1' | 'ul' | 'ol' | 'link' | 'code' | 'pre'

/**
 * Commands exist for `bold`, `italic` and `strike` alone. The other formats are recognized just by
 * an enclosing element that matches `selector`.
 */
const FORMAT_ELEMENTS: Readonly<Record<TextFormat, { selector: string; command?: string }>> = {
  bold: { selector: 'b, strong', command: 'bold' },
  italic: { selector: 'i, em', command: 'italic' },
  strike: { selector: 's, strike, del', command: 'strikeThrough' },
  h1: { selector: 'h1' },
  ul: { selector: 'ul' },
  ol: { selector: 'ol' },
  link: { selector: 'a' },
  code: { selector: 'code' },
  pre: { selector: 'pre' },
}

/**
 * Returns false for a format without a command, and also when the browser throws on the query.
 */
function isCommandActive(command: string | undefined): boolean {
  try {
    return command !== undefined && document.queryCommandState(command)
  } catch {
    return false
  }
}

export function formatsAtCaret(editableElement: Element): Set<TextFormat> {
  const marks = new Set<TextFormat>()
  const anchor = document.getSelection()?.anchorNode
  if (!anchor || !editableElement.contains(anchor)) return marks
  const element = anchor instanceof Element ? anchor : anchor.parentElement
  for (const [mark, { selector, command }] of Object.entries(FORMAT_ELEMENTS)) {
    const found = element?.closest(selector)
    // The command state also covers a format switched on at a bare caret, before an element exists
    // for it. `closest` can climb past the field, so a match must lie inside `editableElement` and
    // not be it.
    if (isCommandActive(command) || (found && found !== editableElement && editableElement.contains(found)))
      marks.add(mark as TextFormat)
  }
  return marks
}
