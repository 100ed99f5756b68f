import type { NodeRecord } from '../../../../engine/index.ts'
import { normalizeTypedUrl } from '../../../shared/links.ts'
import type { EditorController } from '../controller/controller.ts'
import { readLayerRecord } from './read-components.ts'

/** Reads and writes the description and the documentation link of components. */

/** Sets a component's description. `panel/components/markdown.ts` defines which Markdown it may contain. */
export const setDescription = (ed: EditorController, owner: string, markdown: string): void =>
  ed.setProps([owner], { description: markdown }, 'Edit description')

export const documentationLink = (owner: NodeRecord | null): string => owner?.symbolLinks?.[0]?.uri ?? ''

/**
 * Whether a text is a web or email address. Other links, such as `file:`, aren't stored, because all users who open the
 * file can click them.
 */
const isDocumentationLink = (text: string): boolean =>
  /^(https?|mailto):/i.test(normalizeTypedUrl(text) ?? '')

/**
 * Sets the documentation link of a component; an empty text removes it. Returns false if the text is neither a web nor
 * an email address.
 */
export function setDocumentationLink(ed: EditorController, componentId: string, url: string): boolean {
  const uri = url.trim()
  if (uri && !isDocumentationLink(uri)) return false
  const others = readLayerRecord(ed, componentId)?.symbolLinks?.slice(1) ?? []
  ed.setProps([componentId], { symbolLinks: uri ? [{ uri }, ...others] : others }, 'Edit documentation link')
  return true
}
