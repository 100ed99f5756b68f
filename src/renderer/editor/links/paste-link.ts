import { FILE_LINK_PREFIX, parseLinkTarget, parsePastedUrl, toStoredLink } from '../../../shared/links.ts'
import type { EditorController } from '../controller/controller.ts'
import { linkKeysOf } from './follow-link.ts'

/**
 * If a URL or a link to a layer is pasted while text is selected, links the text to it instead of replacing the text.
 * Returns false if the paste should be handled normally.
 */
export function linkSelectedText(ed: EditorController, pastedText: string): boolean {
  const edit = ed.engine.textEdit
  if (!edit?.active || !ed.engine.textSelection()) return false
  const target = pastedText.startsWith(FILE_LINK_PREFIX) ? parseLinkTarget(pastedText, linkKeysOf(ed)) : null
  const url = parsePastedUrl(pastedText)
  const hyperlink = target ? toStoredLink(target) : url && { url }
  if (!hyperlink) return false
  ed.setProps([edit.ref], { hyperlink, textDecoration: 'UNDERLINE' }, 'Create link')
  return true
}
