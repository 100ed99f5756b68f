/*
 * Gathers a file's texts into one flat list, page by page, with the id of the node that holds each
 * text. One node can yield several entries, for example its characters and its annotations.
 */
import { formatAnnotations } from '../../../shared/dev/notes.ts'
import {
  isComponent,
  isComponentSet,
  isIdInsideInstance,
  isText,
} from '../../../shared/document/layer-kinds.ts'
import type { RestEngine } from './document.ts'

interface TextEntry {
  nodeId: string
  textType:
    | 'in_file'
    | 'dev_mode_annotation'
    | 'component_documentation_description'
    | 'component_documentation_link'
  text: string
}

const FIELDS = ['textData', 'annotations', 'description', 'symbolLinks', 'isStateGroup']

/** Returns all texts in a file: those of text layers and annotations, and the descriptions of components. */
export function listSearchableTexts(engine: RestEngine): TextEntry[] {
  const entries: TextEntry[] = []
  for (const page of engine.pages())
    for (const node of engine.readNodes([page.guid], { subtree: true, fields: FIELDS })) {
      // Content inside instances is left out, so that a component's text isn't listed again for
      // its instances.
      if (node.derived || isIdInsideInstance(node.guid)) continue
      const add = (textType: TextEntry['textType'], text: string | undefined) => {
        // Drops empty and missing texts in one place, so the calls below can pass optional fields
        // unchecked.
        if (text) entries.push({ nodeId: node.guid, textType, text })
      }
      if (isText(node.type)) add('in_file', node.textData?.characters)
      for (const { text } of formatAnnotations(node)) add('dev_mode_annotation', text)
      // Annotations count for any kind of node, but descriptions and links only for components and
      // component sets.
      if (!isComponent(node) && !isComponentSet(node)) continue
      add('component_documentation_description', node.description)
      for (const { uri } of node.symbolLinks ?? []) add('component_documentation_link', uri)
    }
  return entries
}
