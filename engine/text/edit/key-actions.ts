/*
 * Turns key presses into caret moves, deletions, list changes and style changes on a text being
 * edited. The key handler works out from the platform's modifiers whether a key acts by word or by
 * line, then calls a helper. The helpers keep no state of their own: they read and change the
 * edit's selection, layout, `before` and `goalX`. Caret helpers end the typing series first, so
 * typing after a move starts a new undo step, while deletions in quick succession can still merge.
 */
import { parseStyleName } from '../../../src/shared/fonts/match.ts'
import { toLatinKey } from '../../../src/shared/shortcuts/latin-key.ts'
import { fontStyleNameFor } from '../../../src/shared/text/styles.ts'
import type { KeyInput } from '../../core-interfaces.ts'
import { EMOJI_PATTERN } from '../writing-systems.ts'
import {
  adjacentCaretIndex,
  caretPositionAt,
  lineIndexOfCaret,
  nearestCaretOnLine,
  nextGraphemeIndex,
  nextWordEnd,
  paragraphRangeAt,
  previousGraphemeIndex,
  previousWordStart,
} from './caret-positions.ts'
import { isListItem } from './copied-text.ts'
import type { TextEdit } from './text-edit.ts'

/**
 * Without a `navigator`, the `typeof` check avoids an error and the non-Mac keys apply.
 */
const isMac = typeof navigator !== 'undefined' && /Mac|iPhone|iPad/.test(navigator.platform)

/** Handles a key press while a text is edited. Returns false if the page should handle the key instead. */
export function handleKey(edit: TextEdit, event: KeyInput): boolean {
  const { key, shift, primary } = event
  const byWord = isMac ? event.alt : event.ctrl
  const byLine = isMac && primary
  switch (key) {
    case 'ArrowLeft':
    case 'ArrowRight':
      moveCaretHorizontally(edit, key === 'ArrowRight', shift, byWord, byLine)
      return true
    case 'ArrowUp':
    case 'ArrowDown':
      moveCaretVertically(edit, key === 'ArrowDown', shift, byLine)
      return true
    case 'Home':
    case 'End':
      moveCaretToEdge(edit, key === 'End', shift, primary && !isMac)
      return true
    case 'Backspace':
    case 'Delete':
      // On Windows and Linux, Shift+Delete cuts the selection, which the page handles
      if (key === 'Delete' && shift && !isMac && edit.from < edit.to) return false
      deleteAtCaret(edit, key === 'Delete', byWord, byLine)
      return true
    case 'Enter':
      if (primary) edit.it.setMode(null)
      else insertLineBreak(edit, shift)
      return true
    case 'Tab':
      handleTab(edit, shift)
      return true
    case 'Escape':
      edit.it.setMode(null)
      return true
  }
  // Keys without the primary modifier are left alone here, because typed characters are inserted
  // through `TextEdit.input`.
  if (!primary || event.alt) return false
  switch (toLatinKey(event)) {
    case 'a':
      edit.selectRange(0, edit.text.length)
      return true
    case 'z':
      edit.undoOrRedo(shift)
      return true
    case 'b':
      // Weights from 600 up count as bold, so 600 becomes 400 and 500 becomes 700. Toggling twice
      // doesn't restore a light weight: 300 becomes 700, then 400.
      changeFontStyle(edit, 'Bold', ({ weight, italic }) => ({ weight: weight >= 600 ? 400 : 700, italic }))
      return true
    case 'i':
      changeFontStyle(edit, 'Italic', ({ weight, italic }) => ({ weight, italic: !italic }))
      return true
    case 'u':
      toggleUnderline(edit)
      return true
  }
  return false
}

function moveCaretHorizontally(
  edit: TextEdit,
  toRight: boolean,
  extendSelection: boolean,
  byWord: boolean,
  byLine: boolean,
) {
  edit.endTypingSeries()
  if (byLine) return moveCaretToEdge(edit, toRight, extendSelection, false)
  const { text, focus, from, to } = edit
  const { rtl } = edit.layout.lines[lineIndexOfCaret(edit.layout, focus)]
  // `toRight !== rtl` means forward in the text. A plain arrow only collapses a selection to the
  // edge on its side: for 3 to 7, Left goes to 3 on a left-to-right line and to 7 on a
  // right-to-left one.
  if (from < to && !extendSelection && !byWord) return edit.moveCaretTo(toRight !== rtl ? to : from)
  if (byWord)
    return edit.moveCaretTo(toRight !== rtl ? nextWordEnd(text, focus) : previousWordStart(text, focus), {
      extend: extendSelection,
    })
  // Extend the selection in the order of the text. With mixed directions, the next character on the screen may be far
  // away in the text
  if (extendSelection)
    return edit.moveCaretTo(
      toRight !== rtl ? nextGraphemeIndex(text, focus) : previousGraphemeIndex(text, focus),
      {
        extend: extendSelection,
      },
    )
  edit.moveCaretTo(adjacentCaretIndex(edit.layout, text, focus, toRight))
}

function moveCaretVertically(edit: TextEdit, down: boolean, extendSelection: boolean, toTextEdge: boolean) {
  edit.endTypingSeries()
  const { layout, text } = edit
  if (toTextEdge) return edit.moveCaretTo(down ? text.length : 0, { extend: extendSelection })
  const place = caretPositionAt(layout, text, edit.focus, edit.before)
  const x = edit.goalX ?? place.x
  const line = place.line + (down ? 1 : -1)
  if (line < 0 || line >= layout.lines.length)
    edit.moveCaretTo(down ? text.length : 0, { extend: extendSelection, keepX: true })
  else {
    const { index, before } = nearestCaretOnLine(layout, text, line, x)
    edit.moveCaretTo(index, { extend: extendSelection, before, keepX: true })
  }
  // Set after the move, so that the first vertical move also stores its starting x; `keepX` alone
  // would leave it null.
  edit.goalX = x
}

function moveCaretToEdge(edit: TextEdit, toEnd: boolean, extendSelection: boolean, ofWholeText: boolean) {
  edit.endTypingSeries()
  const { layout, text } = edit
  if (ofWholeText) return edit.moveCaretTo(toEnd ? text.length : 0, { extend: extendSelection })
  const line = layout.lines[lineIndexOfCaret(layout, edit.focus, edit.before)]
  if (!toEnd) return edit.moveCaretTo(line.from, { extend: extendSelection })
  // A line's range includes its trailing break. In "ab\ncd" the first line ends at 3, and End must
  // stop at 2, before the break.
  const broken = line.to > line.from && /[\n\u2028]/.test(text[line.to - 1])
  // At a wrap, the end of one line is the same index as the start of the next, so `before` keeps
  // the caret on the upper line.
  edit.moveCaretTo(line.to - Number(broken), { extend: extendSelection, before: !broken && !line.last })
}

function deleteAtCaret(edit: TextEdit, forward: boolean, byWord: boolean, byLine: boolean) {
  // Types nothing, but if another user has just changed a price here, it first writes this user's
  // price as a whole. It can change the text and the caret, so it must run before they are read
  // below.
  edit.typeIntoConcurrentPrice('')
  const { text, focus, from, to } = edit
  if (from < to) return edit.replaceSelection('')
  // Backspace at the start of a list item outdents it instead of joining it to the paragraph
  // above. The call changes the text, so it must come last in the condition; outside lists it
  // returns false and deletion goes on.
  if (!forward && focus === paragraphRangeAt(text, focus)[0] && outdentListItems(edit)) return
  const line = edit.layout.lines[lineIndexOfCaret(edit.layout, focus, edit.before)]
  const at = byLine
    ? forward
      ? line.to
      : line.from
    : byWord
      ? wordDeletionEnd(text, focus, forward)
      : forward
        ? nextGraphemeIndex(text, focus)
        : backspaceStart(text, focus)
  // `at` may lie on either side of the caret. If it equals the caret, as at a line's start when
  // deleting back by line, `remove` does nothing.
  edit.remove(Math.min(at, focus), Math.max(at, focus))
}

/**
 * Returns the index up to which Backspace deletes. An emoji is deleted as a whole. Of other characters only the part
 * typed last is deleted, such as an accent or vowel sign, together with its variation selectors.
 */
function backspaceStart(text: string, index: number): number {
  // For "e" followed by a combining accent, the match starts at offset 1, so only the accent goes.
  // For a plain "e" it starts at 0, and the whole cluster goes.
  const start = previousGraphemeIndex(text, index)
  const cluster = text.slice(start, index)
  const last = EMOJI_PATTERN.test(cluster)
    ? null
    : /\P{Variation_Selector}\p{Variation_Selector}*$/u.exec(cluster)
  return last ? start + last.index : start
}

/**
 * Returns the index up to which Ctrl+Backspace or Ctrl+Delete deletes a word. Stops at the end of the line; at the
 * line's end, deletes only the line break.
 */
function wordDeletionEnd(text: string, index: number, forward: boolean): number {
  const to = forward ? nextWordEnd(text, index) : previousWordStart(text, index)
  // The piece next to the caret is the first one going forward and the last one going back. If the
  // caret touches the break, that piece is empty and `Math.max` raises the length to 1, which
  // covers just the break.
  const lines = text.slice(Math.min(index, to), Math.max(index, to)).split(/[\n\u2028]/)
  if (lines.length === 1) return to
  return forward ? index + Math.max(1, lines[0].length) : index - Math.max(1, lines.at(-1)!.length)
}

/**
 * Moves list items up one level, or turns them into plain paragraphs on the first level. Returns false outside lists.
 */
function outdentListItems(edit: TextEdit): boolean {
  if (!edit.isInList()) return false
  edit.updateSelectedParagraphs('List', (each) => {
    // A missing level counts as 1. Level 3 becomes 2, while level 1 gives 0 and the item turns
    // into a plain paragraph.
    const level = (each.indentationLevel ?? 1) - 1
    return level > 0
      ? { ...each, indentationLevel: level }
      : { ...each, lineType: 'PLAIN', indentationLevel: 0 }
  })
  return true
}

function insertLineBreak(edit: TextEdit, soft: boolean) {
  if (soft) return edit.replaceSelection('\u2028')
  const [from, to] = paragraphRangeAt(edit.text, edit.focus)
  // Enter in an empty list item outdents it, so repeated presses leave the list level by level
  // instead of adding empty items.
  if (from === to && !edit.selected && outdentListItems(edit)) return
  // Unlike the soft break above, a "\n" gets an undo step of its own.
  edit.replaceSelection('\n')
}

function handleTab(edit: TextEdit, withShift: boolean) {
  if (!edit.isInList()) {
    if (!withShift) edit.replaceSelection('\t')
    return
  }
  // Indenting skips plain paragraphs within a mixed selection and stops at level 9.
  if (withShift) outdentListItems(edit)
  else
    edit.updateSelectedParagraphs('List', (line) =>
      isListItem(line) ? { ...line, indentationLevel: Math.min(9, (line.indentationLevel ?? 1) + 1) } : line,
    )
}

type Look = ReturnType<typeof parseStyleName>

function changeFontStyle(edit: TextEdit, undoLabel: string, change: (look: Look) => Look) {
  // The style for the next characters wins over the layer's, so the toggle starts from what the
  // caret would type.
  const font = edit.nextStyle.fontName ?? edit.layer.get('fontName')
  const { weight, italic } = change(parseStyleName(font.style))
  edit.it.write(undoLabel, (write) =>
    write.setVisibleFields(edit.layer, {
      fontName: { family: font.family, style: fontStyleNameFor(weight, italic), postscript: '' },
    }),
  )
  edit.refreshAndNotify()
}

function toggleUnderline(edit: TextEdit) {
  // An explicit "NONE" at the caret overrides an underlined layer, so the toggle then turns
  // underlining on.
  const underlined = (edit.nextStyle.textDecoration ?? edit.layer.get('textDecoration')) === 'UNDERLINE'
  edit.it.write('Underline', (write) =>
    write.setVisibleFields(edit.layer, { textDecoration: underlined ? 'NONE' : 'UNDERLINE' }),
  )
  edit.refreshAndNotify()
}
