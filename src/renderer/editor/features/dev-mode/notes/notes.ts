import {
  categoriesOf,
  categoryIdMaker,
  encodeCategories,
  type NoteCategory,
} from '../../../../../shared/dev/categories.ts'
import { htmlToText } from '../../../../../shared/dev/markdown.ts'
import { encodeNotes, type Note } from '../../../../../shared/dev/notes.ts'
import type { EngineAnnotation } from '../../../../../shared/schema/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** The document itself, which keeps the kinds of notes. */
const ROOT = '0:0'

export function readCategories({ engine }: EditorController): NoteCategory[] {
  return categoriesOf(engine.readNode(ROOT, { fields: ['annotationCategories'] })?.annotationCategories)
}

/** Stores the kinds of notes; answers them with their ids. */
export function writeCategories(ed: EditorController, list: readonly NoteCategory[]): NoteCategory[] {
  const newId = categoryIdMaker(
    ed.source.sessionID,
    list.map(({ id }) => id),
  )
  const { list: stored, json } = encodeCategories(list, newId)
  ed.setProps([ROOT], { annotationCategories: json }, 'Edit categories')
  return stored
}

/** A layer's notes, as they are stored. */
export const storedNotes = ({ engine }: EditorController, layer: string): readonly EngineAnnotation[] =>
  engine.readNode(layer, { fields: ['annotations'] })?.annotations ?? []

export const noteOf = ({ label = '', labelV2, properties = [], categoryId }: EngineAnnotation): Note => ({
  markdown: labelV2 || htmlToText(label),
  properties: properties.flatMap(({ type }) => type ?? []),
  categoryId: categoryId ?? null,
})

/** Puts a note in the place of the one with that number, -1 for a new one; an empty one goes. */
export function writeNote(ed: EditorController, layer: string, index: number, note: Note | null): void {
  const notes = storedNotes(ed, layer).map(noteOf)
  const label = !note ? 'Delete annotation' : notes[index] ? 'Edit annotation' : 'Add annotation'
  if (notes[index]) notes.splice(index, 1, ...(note ? [note] : []))
  else if (note) notes.push(note)
  ed.setProps([layer], { annotations: encodeNotes(notes) }, label)
}
