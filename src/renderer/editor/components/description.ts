import type { NodeRecord } from '../../../../engine/index.ts'
import { normalizeLink } from '../../../shared/links.ts'
import type { EditorController } from '../controller/controller.ts'
import { readC } from './reads.ts'

/** What a component says of itself. */

/** `markdown`: in the dialect of `panel/components/markdown.ts`. */
export const setDescription = (ed: EditorController, owner: string, markdown: string): void =>
  ed.setProps([owner], { description: markdown }, 'Edit description')

export const documentationLink = (owner: NodeRecord | null): string => owner?.symbolLinks?.[0]?.uri ?? ''

/** Whoever opens the file may follow it: only addresses of the web and of mail are kept. */
const isDocumentationLink = (text: string): boolean => /^(https?|mailto):/i.test(normalizeLink(text) ?? '')

/** Empty takes it away. False when it isn't an address. */
export function setDocumentationLink(ed: EditorController, owner: string, text: string): boolean {
  const uri = text.trim()
  if (uri && !isDocumentationLink(uri)) return false
  const others = readC(ed, owner)?.symbolLinks?.slice(1) ?? []
  ed.setProps([owner], { symbolLinks: uri ? [{ uri }, ...others] : others }, 'Edit documentation link')
  return true
}
