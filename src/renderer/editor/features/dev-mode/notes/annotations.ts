import {
  createCategoryIdGenerator,
  decodeCategories,
  encodeCategories,
  type NoteCategory,
} from '../../../../../shared/dev/categories.ts'
import { htmlToMarkdown } from '../../../../../shared/dev/markdown.ts'
import { encodeNotes, type Note } from '../../../../../shared/dev/notes.ts'
import type { EngineAnnotation } from '../../../../../shared/schema/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** Id of the document node, which stores the categories of annotations. */
const DOCUMENT_ID = '0:0'

export function readAnnotationCategories({ engine }: EditorController): NoteCategory[] {
  return decodeCategories(
    engine.readNode(DOCUMENT_ID, { fields: ['annotationCategories'] })?.annotationCategories,
  )
}

/** Stores the file's categories for annotations. Returns them with their ids, which new categories only get here. */
export function storeAnnotationCategories(
  ed: EditorController,
  newCategories: readonly NoteCategory[],
): NoteCategory[] {
  const newId = createCategoryIdGenerator(
    ed.source.sessionID,
    newCategories.map(({ id }) => id),
  )
  const { list: stored, json } = encodeCategories(newCategories, newId)
  ed.setProps([DOCUMENT_ID], { annotationCategories: json }, 'Edit categories')
  return stored
}

/** Returns a layer's annotations in their stored form. */
export const storedAnnotationsOf = (
  { engine }: EditorController,
  layerId: string,
): readonly EngineAnnotation[] => engine.readNode(layerId, { fields: ['annotations'] })?.annotations ?? []

export const decodeAnnotation = ({
  label = '',
  labelV2,
  properties = [],
  categoryId,
}: EngineAnnotation): Note => ({
  markdown: labelV2 || htmlToMarkdown(label),
  properties: properties.flatMap(({ type }) => type ?? []),
  categoryId: categoryId ?? null,
})

/** Replaces the annotation at `index`, or deletes it if `note` is null. The index -1 adds a new one. */
export function writeOrDeleteAnnotation(
  ed: EditorController,
  layerId: string,
  index: number,
  note: Note | null,
): void {
  const notes = storedAnnotationsOf(ed, layerId).map(decodeAnnotation)
  const label = !note ? 'Delete annotation' : notes[index] ? 'Edit annotation' : 'Add annotation'
  if (notes[index]) notes.splice(index, 1, ...(note ? [note] : []))
  else if (note) notes.push(note)
  ed.setProps([layerId], { annotations: encodeNotes(notes) }, label)
}
