import { replaceTextRange } from '../../../src/shared/text/edit-text.ts'
import type { TextEdit } from './text-edit.ts'

const LISTS = [
  { typed: /^[-*]$/, lineType: 'UNORDERED_LIST' },
  { typed: /^1\.$/, lineType: 'ORDERED_LIST' },
] as const

/**
 * Matches list markers that word processors put before each item: a bullet, or a number, letter or dash followed by a
 * tab.
 */
const MARKER = /^[ \t]*(?:[•◦▪▫●○■□‣⁃·\uf0a7\uf0b7\uf0d8\uf0fc][ \t]+|(?:[-–*o§]|\w{1,4}[.)])\t[ \t]*)/gm

/** Inserts typed or pasted text. Automatic corrections, such as typographic quotes, are separate undo steps. */
export function insertTypedText(edit: TextEdit, text: string, isPasted: boolean) {
  if (isPasted) {
    // In a list, remove the pasted markers, because the list already shows markers
    edit.replaceSelection(edit.isInList(edit.from, edit.from) ? text.replace(MARKER, '') : text, 'Paste')
    edit.endTypingSeries()
    return
  }
  edit.replaceSelection(text, 'Type')
  if (text === ' ' && startListIfTyped(edit)) return
  if (edit.it.view.smartQuotes) applySmartPunctuation(edit)
}

/** Starts a list if the user has typed "- ", "* " or "1. " at the start of a plain paragraph. */
function startListIfTyped(edit: TextEdit): boolean {
  const { text, focus } = edit
  const start = text.lastIndexOf('\n', focus - 1) + 1
  const lead = text.slice(start, focus - 1)
  const list = LISTS.find((each) => each.typed.test(lead))
  if (!list || edit.isInList()) return false
  const index = text.slice(0, start).split('\n').length - 1
  const data = replaceTextRange(edit.data, start, focus, '')
  const count = (data.characters ?? '').split('\n').length
  const lines = Array.from({ length: count }, (_, i) =>
    i === index
      ? { lineType: list.lineType, indentationLevel: 1 }
      : (data.lines?.[i] ?? { lineType: 'PLAIN' as const, indentationLevel: 0 }),
  )
  edit.writeChange('List', { textData: { ...data, lines } }, true)
  edit.moveCaretTo(start)
  return true
}

function applySmartPunctuation(edit: TextEdit) {
  const { text, focus } = edit
  const before = text[focus - 2] ?? ' '
  const opens = /[\s([{\u2014\u2013]/.test(before)
  const last = text[focus - 1]
  const sign =
    last === '"'
      ? opens
        ? '“'
        : '”'
      : last === "'"
        ? opens
          ? '‘'
          : '’'
        : last === '-' && before === '-'
          ? '–'
          : null
  if (!sign) return
  const from = sign === '–' ? focus - 2 : focus - 1
  edit.writeChange('Typographic signs', { textData: replaceTextRange(edit.data, from, focus, sign) }, true)
  edit.moveCaretTo(from + 1)
}
